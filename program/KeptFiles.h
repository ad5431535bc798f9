#pragma once

#include <QString>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

class TFastIni;

// Files of the program on their way to the disk, each as it was put here last. For any thread.
class TKeptFiles {
public:
    void Put(std::shared_ptr<const TFastIni> file);

    struct TFailure {
        QString Path;
        QString Text;
    };
    // Writes all that wait, and waits for other threads that do. What cannot be written waits for the next time.
    std::vector<TFailure> Write();

private:
    std::mutex FWriting;
    std::mutex FAccess;
    std::map<QString, std::shared_ptr<const TFastIni>> FFiles;  // by their paths
};
