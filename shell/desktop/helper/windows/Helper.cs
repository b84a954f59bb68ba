// The program's hands on Windows; ../helper.ts tells how it is spoken to.
// PowerShell compiles these files at each start, with a compiler that knows C# 5 and nothing later.
using System;
using System.IO;
using System.Runtime.InteropServices;
using System.Threading;
using System.Windows.Forms;
using Microsoft.Win32;

namespace Brennic {
  /// A window that is never shown: shortcuts arrive at it, and all work is done on its thread.
  public class Helper : Form {
    const int HotKeyMessage = 0x312;
    const uint NoRepeat = 0x4000;

    struct LastInput { public int Size; public int Time; }

    [DllImport("user32.dll")] static extern bool RegisterHotKey(IntPtr window, int id, uint modifiers, uint key);
    [DllImport("user32.dll")] static extern bool UnregisterHotKey(IntPtr window, int id);
    [DllImport("user32.dll")] static extern bool GetLastInputInfo(ref LastInput info);

    static readonly TextWriter output = TextWriter.Synchronized(
      new StreamWriter(Console.OpenStandardOutput()) { AutoFlush = true, NewLine = "\n" });

    public static readonly string IconFile = Path.Combine(Setting("ICONS"), "icon.ico");

    readonly TrayIcon tray = new TrayIcon();
    readonly Taskbar taskbar = new Taskbar();

    public static void Run() {
      Application.EnableVisualStyles();
      var helper = new Helper();
      helper.CreateHandle();
      SystemEvents.PowerModeChanged += (sender, change) => { if (change.Mode == PowerModes.Resume) Tell("wake"); };
      SystemEvents.SessionSwitch += (sender, change) => {
        if (change.Reason == SessionSwitchReason.SessionUnlock) Tell("wake");
      };
      SystemEvents.SessionEnded += (sender, end) => Tell("sessionEnd");
      new Thread(helper.ReadOrders) { IsBackground = true }.Start();
      Application.Run();
    }

    public static string Setting(string name) {
      return Environment.GetEnvironmentVariable("BRENNIC_" + name);
    }

    public static void Tell(params string[] news) {
      Say("0", news);
    }

    static void Say(string id, string[] words) {
      output.WriteLine((id + " " + string.Join(" ", Array.ConvertAll(words, Uri.EscapeDataString))).TrimEnd());
    }

    void ReadOrders() {
      var input = new StreamReader(Console.OpenStandardInput());
      for (string line; (line = input.ReadLine()) != null;) {
        Invoke(new Action<string>(Answer), line);
      }
      // An icon that is not taken away stays in the tray until the pointer passes over it.
      Invoke(new Action(tray.Remove));
      Environment.Exit(0);
    }

    void Answer(string line) {
      var words = Array.ConvertAll(line.Split(' '), Uri.UnescapeDataString);
      var given = new string[words.Length - 2];
      Array.Copy(words, 2, given, 0, given.Length);
      var answer = new string[0];
      try {
        answer = Do(words[1], given) ?? answer;
      } catch (Exception error) {
        Console.Error.WriteLine(words[1] + ": " + error.Message);
      }
      if (words[0] != "0") Say(words[0], answer);
    }

    string[] Do(string order, string[] given) {
      switch (order) {
        case "bind":
          var isBound = RegisterHotKey(Handle, int.Parse(given[0]), uint.Parse(given[1]) | NoRepeat, uint.Parse(given[2]));
          return new[] { isBound ? "true" : "false" };
        case "pointer":
          return new[] { Cursor.Position.X.ToString(), Cursor.Position.Y.ToString() };
        case "idle":
          var last = new LastInput { Size = Marshal.SizeOf(typeof(LastInput)) };
          if (!GetLastInputInfo(ref last)) return null;
          var idle = unchecked((uint)(Environment.TickCount - last.Time));
          return new[] { idle / 1000 + "." + (idle % 1000).ToString("000") };
        case "release": UnregisterHotKey(Handle, int.Parse(given[0])); break;
        case "tray": tray.Show(given); break;
        case "notify": tray.Notify(given[0], given[1]); break;
        case "adopt": taskbar.Adopt(int.Parse(given[0]), given[1]); break;
        case "taskbar": taskbar.SetState(given[0] == "true", given[1] == "true"); break;
        case "jumpList": JumpList.Set(given); break;
      }
      return null;
    }

    protected override void WndProc(ref Message message) {
      if (message.Msg == HotKeyMessage) Tell("pressed", message.WParam.ToString());
      base.WndProc(ref message);
    }
  }
}
