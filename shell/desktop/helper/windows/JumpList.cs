using System;
using System.Collections;
using System.Reflection;
using System.Runtime.InteropServices;

namespace Brennic {
  /// Through the presentation library of Windows. It is loaded here: a fault in it then costs only this list.
  static class JumpList {
    const string Library = "PresentationFramework, Version=4.0.0.0, Culture=neutral, PublicKeyToken=31bf3856ad364e35";

    [DllImport("shell32.dll", CharSet = CharSet.Unicode)]
    static extern int SetCurrentProcessExplicitAppUserModelID(string id);

    /// The program to start, then three words for each item: category, label, arguments.
    public static void Set(string[] words) {
      SetCurrentProcessExplicitAppUserModelID(Helper.Setting("ID"));
      var library = Assembly.Load(Library);
      var list = library.CreateInstance("System.Windows.Shell.JumpList");
      var items = (IList)list.GetType().GetProperty("JumpItems").GetValue(list, null);
      for (var at = 1; at + 2 < words.Length; at += 3) {
        var task = library.CreateInstance("System.Windows.Shell.JumpTask");
        Action<string, string> set = (name, value) => task.GetType().GetProperty(name).SetValue(task, value, null);
        if (words[at] != "") set("CustomCategory", words[at]);
        set("Title", words[at + 1]);
        set("ApplicationPath", words[0]);
        set("Arguments", words[at + 2]);
        set("IconResourcePath", Helper.IconFile);
        items.Add(task);
      }
      list.GetType().GetMethod("Apply").Invoke(list, null);
    }
  }
}
