import { addClass } from './power-shell'

/** Begins each answer, since PowerShell may say other things as well. */
export const ANSWER = 'TVR_FOREGROUND:'

const DESCRIBE = String.raw`
using System;
using System.Diagnostics;
using System.Runtime.InteropServices;
using System.Text;

public static class ForegroundWindowProbe {
  [StructLayout(LayoutKind.Sequential)] struct Box { public int Left, Top, Right, Bottom; }
  [StructLayout(LayoutKind.Sequential)] struct Display { public int Size; public Box Bounds; public Box WorkArea; public int Flags; }
  [DllImport("user32.dll")] static extern IntPtr GetForegroundWindow();
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowText(IntPtr window, StringBuilder text, int length);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetClassName(IntPtr window, StringBuilder text, int length);
  [DllImport("user32.dll")] static extern bool GetWindowRect(IntPtr window, out Box bounds);
  [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint pid);
  [DllImport("user32.dll")] static extern IntPtr MonitorFromWindow(IntPtr window, uint flags);
  [DllImport("user32.dll")] static extern bool GetMonitorInfo(IntPtr monitor, ref Display display);

  public static string Describe() {
    IntPtr window = GetForegroundWindow();
    if (window == IntPtr.Zero) return "{\"hasForegroundWindow\":false}";
    Box own;
    uint pid;
    Display display = new Display();
    display.Size = Marshal.SizeOf(typeof(Display));
    StringBuilder title = new StringBuilder(1024);
    StringBuilder className = new StringBuilder(512);
    if (!GetWindowRect(window, out own) || !GetMonitorInfo(MonitorFromWindow(window, 2), ref display)) return "null";
    GetWindowThreadProcessId(window, out pid);
    GetWindowText(window, title, title.Capacity);
    GetClassName(window, className, className.Capacity);
    return "{\"hasForegroundWindow\":true,\"pid\":" + pid + ",\"processName\":" + Quote(ProcessName((int)pid))
      + ",\"title\":" + Quote(title.ToString()) + ",\"className\":" + Quote(className.ToString())
      + Place("left", "top", "width", "height", own) + Place("screenLeft", "screenTop", "screenWidth", "screenHeight", display.Bounds) + "}";
  }

  static string ProcessName(int pid) {
    try { return Process.GetProcessById(pid).ProcessName; } catch { return ""; }
  }

  static string Place(string left, string top, string width, string height, Box box) {
    return ",\"" + left + "\":" + box.Left + ",\"" + top + "\":" + box.Top
      + ",\"" + width + "\":" + Math.Max(0, box.Right - box.Left) + ",\"" + height + "\":" + Math.Max(0, box.Bottom - box.Top);
  }

  // Only ASCII, which every code page of a console leaves as it is.
  public static string Quote(string text) {
    StringBuilder quoted = new StringBuilder("\"");
    foreach (char one in text) {
      if (one < ' ' || one > '~' || one == '"' || one == '\\') quoted.Append("\\u").Append(((int)one).ToString("x4"));
      else quoted.Append(one);
    }
    return quoted.Append('"').ToString();
  }
}
`

/** Answers every line "probe" with the window that is in front of all others. It runs on the PowerShell 2.0 of Windows 7 too. */
export const FOREGROUND_WINDOW_PROBE_SCRIPT = `$ErrorActionPreference = 'Stop'
${addClass(DESCRIBE)}
while ($null -ne ($line = [Console]::In.ReadLine())) {
  if ($line -ne 'probe') { continue }
  try { $said = [ForegroundWindowProbe]::Describe() } catch { $said = 'null' }
  [Console]::Out.WriteLine('${ANSWER}' + $said)
}`
