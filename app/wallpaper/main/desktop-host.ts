/**
 * What a script of ours can do to the desktop of Windows. The class is compiled each time, so it is kept small, and it
 * runs on Windows 7 as well: it uses no more than the C# of that time, and writes its JSON itself, all in ASCII, since
 * nobody knows the code page of a hidden console.
 *
 * A window becomes a child of the one in which the desktop's own background is painted, below the icons. Only a host that
 * is surely there will do: in any other window it would cover the icons, or vanish.
 */
export const nativeSource = `
using System;
using System.Runtime.InteropServices;
using System.Text;
using System.Threading;

public static class ClassroomDesktopHost {
  struct Rect { public int Left, Top, Right, Bottom; }
  struct Point { public int X, Y; }
  delegate bool Visit(IntPtr window, IntPtr data);

  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern IntPtr FindWindowEx(IntPtr parent, IntPtr after, string name, string title);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetClassName(IntPtr window, StringBuilder name, int size);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern uint RegisterWindowMessage(string name);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern bool SystemParametersInfoW(uint action, uint size, StringBuilder text, uint flags);
  [DllImport("user32.dll")] static extern bool IsWindow(IntPtr window);
  [DllImport("user32.dll")] static extern bool IsWindowVisible(IntPtr window);
  [DllImport("user32.dll")] static extern bool EnumWindows(Visit visit, IntPtr data);
  [DllImport("user32.dll")] static extern IntPtr GetAncestor(IntPtr window, uint kind);
  [DllImport("user32.dll")] static extern IntPtr GetWindow(IntPtr window, uint where);
  [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint process);
  [DllImport("user32.dll")] static extern bool GetWindowRect(IntPtr window, out Rect rect);
  [DllImport("user32.dll")] static extern bool ScreenToClient(IntPtr window, ref Point point);
  [DllImport("user32.dll")] static extern bool ShowWindow(IntPtr window, int how);
  [DllImport("user32.dll")] static extern bool RedrawWindow(IntPtr window, IntPtr rect, IntPtr region, uint how);
  [DllImport("user32.dll")] static extern uint GetSysColor(int index);
  [DllImport("user32.dll")] static extern IntPtr SetThreadDpiAwarenessContext(IntPtr context);
  [DllImport("user32.dll")] static extern IntPtr SendMessageTimeout(IntPtr window, uint message, IntPtr a, IntPtr b, uint flags, uint ms, out IntPtr result);
  [DllImport("user32.dll", SetLastError = true)] static extern IntPtr SetParent(IntPtr window, IntPtr parent);
  [DllImport("user32.dll", SetLastError = true)] static extern bool SetWindowPos(IntPtr window, IntPtr after, int x, int y, int width, int height, uint flags);
  [DllImport("user32.dll", EntryPoint = "GetWindowLongPtrW")] static extern IntPtr GetLong64(IntPtr window, int index);
  [DllImport("user32.dll", EntryPoint = "SetWindowLongPtrW")] static extern IntPtr SetLong64(IntPtr window, int index, IntPtr value);
  [DllImport("user32.dll", EntryPoint = "GetWindowLongW")] static extern int GetLong32(IntPtr window, int index);
  [DllImport("user32.dll", EntryPoint = "SetWindowLongW")] static extern int SetLong32(IntPtr window, int index, int value);
  [DllImport("kernel32.dll")] static extern void SetLastError(uint code);

  const int STYLE = -16, EXTENDED = -20;

  static uint GetStyle(IntPtr window, int index) {
    return unchecked((uint)(IntPtr.Size == 8 ? GetLong64(window, index).ToInt64() : GetLong32(window, index)));
  }
  static void ChangeStyle(IntPtr window, int index, uint cleared, uint set) {
    uint style = GetStyle(window, index) & ~cleared | set;
    if (IntPtr.Size == 8) SetLong64(window, index, new IntPtr((long)style));
    else SetLong32(window, index, unchecked((int)style));
  }
  static uint ProcessOf(IntPtr window) {
    uint process;
    GetWindowThreadProcessId(window, out process);
    return process;
  }
  static IntPtr Child(IntPtr parent, string name) { return FindWindowEx(parent, IntPtr.Zero, name, null); }
  static IntPtr ParentOf(IntPtr window) { return GetAncestor(window, 1); }
  static void CountInPixels() {
    try { SetThreadDpiAwarenessContext(new IntPtr(-4)); } catch (EntryPointNotFoundException) { }
  }
  // Asks the desktop for a layer behind its icons.
  static void AskForLayer(IntPtr desktop, int a, int b) {
    IntPtr result;
    SendMessageTimeout(desktop, 0x052C, new IntPtr(a), new IntPtr(b), 2, 700, out result);
  }
  static bool Covers(IntPtr window, int x, int y, int width, int height) {
    Rect rect;
    return IsWindow(window) && IsWindowVisible(window) && GetWindowRect(window, out rect) && rect.Left <= x + 2 && rect.Top <= y + 2
      && rect.Right >= x + width - 2 && rect.Bottom >= y + height - 2;
  }
  static string Quote(string text) {
    StringBuilder quoted = new StringBuilder("\\"");
    foreach (char letter in text ?? "") {
      if (letter < ' ' || letter > '~' || letter == '"' || letter == '\\\\') quoted.Append("\\\\u").Append(((int)letter).ToString("x4"));
      else quoted.Append(letter);
    }
    return quoted.Append('"').ToString();
  }
  static string Handle(IntPtr window) { return "\\"0x" + window.ToInt64().ToString("x") + "\\""; }
  static string Failure(string error) { return "{\\"ok\\":false,\\"error\\":" + Quote(error) + "}"; }

  public static string Attach(long handle, int x, int y, int width, int height, uint owner) {
    CountInPixels();
    IntPtr window = new IntPtr(handle), desktop = Child(IntPtr.Zero, "Progman");
    if (!IsWindow(window) || !IsWindow(desktop) || width <= 0 || height <= 0) return Failure("desktop/window unavailable");
    if (ProcessOf(window) != owner) return Failure("window ownership changed");
    uint shell = ProcessOf(desktop);
    IntPtr host = IntPtr.Zero, icons = IntPtr.Zero;
    bool raised = false;
    AskForLayer(desktop, 13, 1);
    for (int attempt = 0; attempt < 8 && host == IntPtr.Zero; attempt++) {
      icons = Child(desktop, "SHELLDLL_DefView");
      raised = icons != IntPtr.Zero && (GetStyle(desktop, EXTENDED) & 0x200000) != 0 && (GetStyle(icons, EXTENDED) & 0x80000) != 0;
      if (raised) {
        IntPtr layer = Child(desktop, "WorkerW");
        if (ProcessOf(layer) == shell && ParentOf(layer) == desktop && Covers(layer, x, y, width, height)) host = layer;
      } else EnumWindows(delegate(IntPtr top, IntPtr data) {
        IntPtr view = Child(top, "SHELLDLL_DefView");
        if (view == IntPtr.Zero) return true;
        IntPtr layer = FindWindowEx(IntPtr.Zero, top, "WorkerW", null);
        if (ProcessOf(layer) != shell || !Covers(layer, x, y, width, height)) return true;
        host = layer;
        icons = view;
        return false;
      }, IntPtr.Zero);
      if (host != IntPtr.Zero) break;
      if (attempt == 0) AskForLayer(desktop, 0, 0);
      Thread.Sleep(100);
    }
    if (host == IntPtr.Zero) return Failure("no verified wallpaper host below desktop icons");

    ShowWindow(window, 0);
    ChangeStyle(window, STYLE, 0x80C40000, 0x40000000);
    // With the style that lets clicks through, a window vanishes here. The icons lie above it and get the clicks anyway.
    ChangeStyle(window, EXTENDED, 0xC0020, 0x8000080);
    SetLastError(0);
    SetParent(window, host);
    int code = Marshal.GetLastWin32Error();
    if (ParentOf(window) != host) return Failure("SetParent failed: " + code);
    Point corner = new Point();
    corner.X = x;
    corner.Y = y;
    if (!ScreenToClient(host, ref corner)) return Failure("coordinate conversion failed");
    if (!SetWindowPos(window, new IntPtr(1), corner.X, corner.Y, width, height, 0x0270))
      return Failure("SetWindowPos failed: " + Marshal.GetLastWin32Error());
    ShowWindow(window, 4);

    Rect now;
    bool ok = GetWindowRect(window, out now) && Math.Abs(now.Left - x) <= 3 && Math.Abs(now.Top - y) <= 3
      && Math.Abs(now.Right - now.Left - width) <= 3 && Math.Abs(now.Bottom - now.Top - height) <= 3
      && ParentOf(window) == host && IsWindowVisible(window);
    if (ok && raised) {
      IntPtr below = icons;
      while (below != IntPtr.Zero && below != host) below = GetWindow(below, 2);
      ok = below == host;
    }
    if (!ok) {
      ShowWindow(window, 0);
      return Failure("parent, bounds or z-order verification failed");
    }
    return "{\\"ok\\":true,\\"kind\\":\\"" + (raised ? "raised" : "classic") + "-workerw\\",\\"parent\\":" + Handle(host)
      + ",\\"icons\\":" + Handle(icons) + ",\\"worker\\":" + Handle(host) + ",\\"error\\":\\"\\",\\"taskbarMessage\\":"
      + RegisterWindowMessage("TaskbarCreated") + ",\\"bounds\\":{\\"x\\":" + now.Left + ",\\"y\\":" + now.Top
      + ",\\"width\\":" + (now.Right - now.Left) + ",\\"height\\":" + (now.Bottom - now.Top) + "}}";
  }

  static bool Repaint(IntPtr window) { return RedrawWindow(window, IntPtr.Zero, IntPtr.Zero, 0x0185); }

  public static bool RefreshHost(long handle) {
    IntPtr desktop = Child(IntPtr.Zero, "Progman"), host = new IntPtr(handle);
    if (!IsWindow(desktop)) return false;
    StringBuilder name = new StringBuilder(64);
    bool known = IsWindow(host) && ProcessOf(host) == ProcessOf(desktop) && GetClassName(host, name, 64) > 0 && name.ToString() == "WorkerW";
    if (!known) host = Child(desktop, "WorkerW");
    return Repaint(desktop) & (host == IntPtr.Zero || Repaint(host));
  }

  [ComImport, Guid("B92B56A9-8B55-4E14-9A89-0199BBB6F93B"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IDesktopWallpaper {
    void SetWallpaper([MarshalAs(UnmanagedType.LPWStr)] string monitor, [MarshalAs(UnmanagedType.LPWStr)] string file);
    [return: MarshalAs(UnmanagedType.LPWStr)] string GetWallpaper([MarshalAs(UnmanagedType.LPWStr)] string monitor);
    [return: MarshalAs(UnmanagedType.LPWStr)] string GetMonitorDevicePathAt(uint index);
    uint GetMonitorDevicePathCount();
    Rect GetMonitorRECT([MarshalAs(UnmanagedType.LPWStr)] string monitor);
    void SetBackgroundColor(uint color);
    uint GetBackgroundColor();
    void SetPosition(int position);
    int GetPosition();
  }

  public static string ReadBackground(int x, int y) {
    CountInPixels();
    string file = "", monitor = "";
    int position = 4;
    uint color = GetSysColor(1);
    object desktop = null;
    try {
      desktop = Activator.CreateInstance(Type.GetTypeFromCLSID(new Guid("C2CF3110-460E-4FC1-B9D0-8A1C0C9CC4BD")));
      IDesktopWallpaper wallpaper = (IDesktopWallpaper)desktop;
      uint count = wallpaper.GetMonitorDevicePathCount();
      for (uint index = 0; index < count && monitor == ""; index++) {
        string path = wallpaper.GetMonitorDevicePathAt(index);
        Rect rect = wallpaper.GetMonitorRECT(path);
        if (x >= rect.Left && x < rect.Right && y >= rect.Top && y < rect.Bottom) monitor = path;
      }
      if (monitor != "") file = wallpaper.GetWallpaper(monitor);
      color = wallpaper.GetBackgroundColor();
      position = wallpaper.GetPosition();
    } catch (Exception) {
      // Windows 7 has one picture for all monitors.
    } finally {
      if (desktop != null) Marshal.ReleaseComObject(desktop);
    }
    if (String.IsNullOrEmpty(file)) {
      StringBuilder path = new StringBuilder(32768);
      file = SystemParametersInfoW(0x0073, 32768, path, 0) ? path.ToString() : "";
    }
    string rgb = (color & 255).ToString("x2") + (color >> 8 & 255).ToString("x2") + (color >> 16 & 255).ToString("x2");
    return "{\\"file\\":" + Quote(file) + ",\\"monitorId\\":" + Quote(monitor) + ",\\"position\\":" + position + ",\\"color\\":\\"#" + rgb + "\\"}";
  }
}
`
