// Keys and clicks as Windows gets them from real hardware. Windows PowerShell compiles it, and knows C# 5 only.
using System;
using System.Collections.Generic;
using System.ComponentModel;
using System.Runtime.InteropServices;
using System.Text;
using System.Threading;

public static class VInput {
  const uint INPUT_MOUSE = 0, INPUT_KEYBOARD = 1;
  const uint KEY_EXTENDED = 0x1, KEY_UP = 0x2, KEY_UNICODE = 0x4, KEY_SCANCODE = 0x8;
  const uint MOVE = 0x1, LEFT_DOWN = 0x2, RIGHT_DOWN = 0x8, MIDDLE_DOWN = 0x20;
  const uint WHEEL = 0x800, VIRTUAL_DESK = 0x4000, ABSOLUTE = 0x8000;
  const uint MAPVK_VK_TO_VSC = 0;
  const int WHEEL_NOTCH = 120, SW_RESTORE = 9, PER_MONITOR_AWARE = -3;
  const byte VK_MENU = 0x12;
  const int CHARACTER_PAUSE = 8, TAB_PAUSE = 80, MAX_TITLES = 20, MAX_TITLE = 512;

  struct MouseInput { public int dx, dy, data; public uint flags, time; public IntPtr extra; }
  struct KeyInput { public ushort vk, scan; public uint flags, time; public IntPtr extra; }
  [StructLayout(LayoutKind.Explicit)]
  struct Either { [FieldOffset(0)] public MouseInput mouse; [FieldOffset(0)] public KeyInput key; }
  struct Input { public uint type; public Either what; }

  delegate bool WindowVisitor(IntPtr window, IntPtr unused);

  [DllImport("user32.dll", SetLastError = true)] static extern uint SendInput(uint count, ref Input input, int size);
  [DllImport("user32.dll")] static extern uint MapVirtualKey(uint code, uint mapping);
  [DllImport("user32.dll")] static extern void keybd_event(byte vk, byte scan, uint flags, UIntPtr extra);
  [DllImport("user32.dll")] static extern IntPtr SetThreadDpiAwarenessContext(IntPtr context);
  [DllImport("user32.dll")] static extern bool EnumWindows(WindowVisitor visit, IntPtr unused);
  [DllImport("user32.dll")] static extern bool IsWindowVisible(IntPtr window);
  [DllImport("user32.dll")] static extern bool IsIconic(IntPtr window);
  [DllImport("user32.dll")] static extern bool ShowWindow(IntPtr window, int how);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)]
  static extern int GetWindowText(IntPtr window, StringBuilder text, int most);
  [DllImport("user32.dll")] static extern IntPtr GetForegroundWindow();
  [DllImport("user32.dll")] static extern bool SetForegroundWindow(IntPtr window);
  [DllImport("user32.dll")] static extern bool BringWindowToTop(IntPtr window);
  [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, IntPtr process);
  [DllImport("user32.dll")] static extern bool AttachThreadInput(uint from, uint to, bool attach);
  [DllImport("kernel32.dll")] static extern uint GetCurrentThreadId();

  // As a scan code, which games that read raw input get too.
  public static void Key(int vk, bool ext, bool up) {
    uint flags = KEY_SCANCODE | (ext ? KEY_EXTENDED : 0) | (up ? KEY_UP : 0);
    SendKey((ushort)MapVirtualKey((uint)vk, MAPVK_VK_TO_VSC), flags);
  }

  public static void Text(string text) {
    foreach (char unit in text) {
      SendKey(unit, KEY_UNICODE);
      SendKey(unit, KEY_UNICODE | KEY_UP);
      Thread.Sleep(unit == '\t' ? TAB_PAUSE : CHARACTER_PAUSE);
    }
  }

  public static void Move(int nx, int ny) { SendAt(nx, ny, 0); }

  public static void Button(string button, bool up, int nx, int ny) {
    uint down = button == "right" ? RIGHT_DOWN : button == "middle" ? MIDDLE_DOWN : LEFT_DOWN;
    // Each button's release is the next bit.
    SendAt(nx, ny, up ? down << 1 : down);
  }

  // From 0 to 65535 over the whole desktop, measured in real pixels as the screenshots are.
  static void SendAt(int nx, int ny, uint button) {
    SetThreadDpiAwarenessContext(new IntPtr(PER_MONITOR_AWARE));
    SendMouse(MOVE | ABSOLUTE | VIRTUAL_DESK | button, nx, ny, 0);
  }

  public static void Scroll(int amount) { SendMouse(WHEEL, 0, 0, amount * WHEEL_NOTCH); }

  public static string Titles() {
    return Join(Windows().ConvertAll<string>(Title));
  }

  public static string Foreground() { return Title(GetForegroundWindow()); }

  // The titles that the name fits equally well; empty unless there are several. Many a program has a hidden double.
  public static string Several(string name) {
    List<string> titles = Named(name).ConvertAll<string>(Title);
    return titles.Exists(title => title != titles[0]) ? Join(titles) : "";
  }

  // The title of the window that came to the front; null when none has the name.
  public static string Focus(string name) {
    IntPtr window = Named(name).Find(one => true);
    if (window == IntPtr.Zero) return null;
    if (IsIconic(window)) ShowWindow(window, SW_RESTORE);

    // Only whoever has the keyboard, and has just used it, may hand it on.
    uint own = GetCurrentThreadId(), front = GetWindowThreadProcessId(GetForegroundWindow(), IntPtr.Zero);
    bool attached = front != own && AttachThreadInput(own, front, true);
    keybd_event(VK_MENU, 0, 0, UIntPtr.Zero);
    keybd_event(VK_MENU, 0, KEY_UP, UIntPtr.Zero);
    SetForegroundWindow(window);
    BringWindowToTop(window);
    if (attached) AttachThreadInput(own, front, false);
    return Title(window);
  }

  // By the whole title, else by a part of it.
  static List<IntPtr> Named(string name) {
    List<IntPtr> called = Windows().FindAll(one => Title(one).Equals(name, StringComparison.OrdinalIgnoreCase));
    if (called.Count > 0) return called;
    return Windows().FindAll(one => Title(one).IndexOf(name, StringComparison.OrdinalIgnoreCase) >= 0);
  }

  static string Join(List<string> titles) {
    return string.Join(" | ", titles.GetRange(0, Math.Min(MAX_TITLES, titles.Count)));
  }

  static List<IntPtr> Windows() {
    var windows = new List<IntPtr>();
    EnumWindows((window, unused) => {
      if (IsWindowVisible(window) && Title(window) != "") windows.Add(window);
      return true;
    }, IntPtr.Zero);
    return windows;
  }

  static string Title(IntPtr window) {
    var text = new StringBuilder(MAX_TITLE);
    GetWindowText(window, text, MAX_TITLE);
    return text.ToString();
  }

  static void SendKey(ushort scan, uint flags) {
    var input = new Input { type = INPUT_KEYBOARD };
    input.what.key = new KeyInput { vk = 0, scan = scan, flags = flags, time = 0, extra = IntPtr.Zero };
    Send(input);
  }

  static void SendMouse(uint flags, int dx, int dy, int data) {
    var input = new Input { type = INPUT_MOUSE };
    input.what.mouse = new MouseInput { dx = dx, dy = dy, data = data, flags = flags, time = 0, extra = IntPtr.Zero };
    Send(input);
  }

  // A locked screen takes no input.
  static void Send(Input input) {
    if (SendInput(1, ref input, Marshal.SizeOf(typeof(Input))) != 1) throw new Win32Exception();
  }
}
