// The icon beside the clock on Windows. Its shell compiles and runs this; the compiler there knows C# 5.
// Lines of JSON come in: {"tip":"…"}, {"menu":[{"label":"…","checked":true},{}]}, {"notice":{"title":"…","text":"…"}},
// {"flash":{"pid":1,"on":true}}; and go out: {"ready":true}, {"click":true}, {"item":0}, {"notice":true}.
using System;
using System.Collections;
using System.Collections.Generic;
using System.Diagnostics;
using System.Drawing;
using System.Runtime.InteropServices;
using System.Threading;
using System.Web.Script.Serialization;
using System.Windows.Forms;

public static class Tray {
  const int LongestTip = 63;
  const int NoticeMs = 10000;
  static readonly JavaScriptSerializer Json = new JavaScriptSerializer();
  static NotifyIcon icon;

  public static void Run(string picture) {
    var window = new Form();
    var handle = window.Handle; // never shown: work is handed to this thread through it
    var image = new Bitmap(Image.FromFile(picture), 16, 16);
    icon = new NotifyIcon { Icon = Icon.FromHandle(image.GetHicon()), ContextMenuStrip = new ContextMenuStrip(), Visible = true };
    icon.MouseClick += (sender, mouse) => { if (mouse.Button == MouseButtons.Left) Answer(new { click = true }); };
    icon.BalloonTipClicked += (sender, click) => Answer(new { notice = true });
    new Thread(() => {
      for (string line; (line = Console.In.ReadLine()) != null; ) {
        var message = Json.Deserialize<Dictionary<string, object>>(line);
        window.BeginInvoke((Action)(() => Hear(message)));
      }
      window.BeginInvoke((Action)Application.Exit); // the client has gone
    }) { IsBackground = true }.Start();
    Say(new { ready = true });
    Application.Run();
    icon.Dispose(); // else it stays until the mouse passes over it
  }

  static void Hear(Dictionary<string, object> message) {
    object value;
    if (message.TryGetValue("tip", out value)) {
      var tip = (string)value;
      icon.Text = tip.Length > LongestTip ? tip.Substring(0, LongestTip) : tip;
    }
    if (message.TryGetValue("menu", out value)) ShowMenu((IEnumerable)value);
    if (message.TryGetValue("notice", out value)) {
      var notice = (Dictionary<string, object>)value;
      icon.ShowBalloonTip(NoticeMs, (string)notice["title"], (string)notice["text"], ToolTipIcon.None);
    }
    if (message.TryGetValue("flash", out value)) {
      var flash = (Dictionary<string, object>)value;
      Flash((int)flash["pid"], (bool)flash["on"]);
    }
  }

  static void ShowMenu(IEnumerable entries) {
    var items = icon.ContextMenuStrip.Items;
    items.Clear();
    int at = 0;
    foreach (Dictionary<string, object> entry in entries) {
      int number = at++;
      if (!entry.ContainsKey("label")) { items.Add(new ToolStripSeparator()); continue; }
      var item = new ToolStripMenuItem((string)entry["label"]);
      item.Checked = entry.ContainsKey("checked") && (bool)entry["checked"];
      item.Click += (sender, click) => Answer(new { item = number });
      items.Add(item);
    }
  }

  // Only whom the user has just clicked may come to the front, and may pass that on: here to the browser's window.
  static void Answer(object message) {
    try { AllowSetForegroundWindow(Anybody); } catch (EntryPointNotFoundException) { } catch (DllNotFoundException) { }
    Say(message);
  }

  static void Say(object message) {
    lock (Json) {
      Console.Out.WriteLine(Json.Serialize(message));
      Console.Out.Flush();
    }
  }

  static void Flash(int pid, bool on) {
    try {
      var info = new FlashInfo { Window = Process.GetProcessById(pid).MainWindowHandle, Flags = on ? UntilInFront : 0 };
      info.Size = (uint)Marshal.SizeOf(info);
      FlashWindowEx(ref info);
    } catch (ArgumentException) { } // the window has just been closed
  }

  const int Anybody = -1;
  const uint UntilInFront = 2 | 12; // in the task bar, until the window comes to the front

  [StructLayout(LayoutKind.Sequential)]
  struct FlashInfo { public uint Size; public IntPtr Window; public uint Flags; public uint Count; public uint Timeout; }

  [DllImport("user32.dll")] static extern bool AllowSetForegroundWindow(int process);
  [DllImport("user32.dll")] static extern bool FlashWindowEx(ref FlashInfo info);
}
