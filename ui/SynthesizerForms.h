#pragma once

struct TMainModule;

// The constants of the synthesizers of each hardware family. For service.
void ShowSyntZM4800Form(TMainModule& main);
void ShowSynthQJForm(TMainModule& main);
void ShowSynt6207Form(TMainModule& main);
