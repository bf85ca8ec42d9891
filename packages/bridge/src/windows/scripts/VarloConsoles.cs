// What the console holder asks of Windows. Windows PowerShell 5.1 compiles it, so this is C# 5.
// All times are FILETIME values.
using System;
using System.Collections.Generic;
using System.Runtime.InteropServices;

public static class VarloConsoles {
  const int Query = 0x1000, Terminate = 0x0001;

  [DllImport("kernel32")] static extern IntPtr OpenProcess(int access, bool inherit, int pid);
  [DllImport("kernel32")] static extern bool CloseHandle(IntPtr handle);
  [DllImport("kernel32")] static extern bool TerminateProcess(IntPtr handle, int code);
  [DllImport("kernel32")] static extern bool GetExitCodeProcess(IntPtr handle, out int code);
  [DllImport("kernel32")] static extern bool GetProcessTimes(IntPtr handle, out long created, out long exited, out long kernel, out long user);
  [DllImport("ntdll")] static extern int NtQuerySystemInformation(int kind, IntPtr buffer, int size, out int needed);
  [DllImport("ntdll")] static extern int NtQueryInformationProcess(IntPtr handle, int kind, out IntPtr value, int size, IntPtr written);

  class Entry { public int Pid, Parent, Session; public long Created; }

  // An open process: its number can't pass to another until this is disposed.
  class Opened : IDisposable {
    public IntPtr Handle;
    public long Created, ExitedAt;
    public bool Readable, Exited;

    public Opened(int pid, int access) {
      Handle = OpenProcess(access, false, pid);
      long kernel, user;
      int code = 0;
      // The exit time means nothing while the process runs, which the code 259 tells.
      Readable = Handle != IntPtr.Zero && GetExitCodeProcess(Handle, out code) && GetProcessTimes(Handle, out Created, out ExitedAt, out kernel, out user);
      Exited = code != 259;
    }

    public bool RunsSince(long from, long to) { return Readable && !Exited && Created >= from && Created <= to; }

    // 0 while it has none yet, and -1 when Windows doesn't say. The low two bits are flags.
    public int ConsoleHost() {
      IntPtr value;
      if (NtQueryInformationProcess(Handle, 49, out value, IntPtr.Size, IntPtr.Zero) != 0) return -1;
      return (int)(value.ToInt64() & ~3L);
    }

    public void Dispose() { if (Handle != IntPtr.Zero) CloseHandle(Handle); }
  }

  static readonly System.Diagnostics.Process Self = System.Diagnostics.Process.GetCurrentProcess();

  // The list's layout is undocumented: it is trusted only if it tells the truth about this very process.
  public static bool SelfCheck() {
    Entry own;
    return Snapshot().TryGetValue(Self.Id, out own) && own.Created == CreationOf(Self.Id) && own.Session == Self.SessionId;
  }

  public static long CreatedAt(IntPtr handle) {
    long created, exited, kernel, user;
    if (!GetProcessTimes(handle, out created, out exited, out kernel, out user)) throw new Exception("No times.");
    return created;
  }

  public static long CreationOf(int pid) {
    using (var process = new Opened(pid, Query)) return CreatedAt(process.Handle);
  }

  public static string Bind(int shellPid, long from, long to, int bridge) {
    using (var shell = new Opened(shellPid, Query)) {
      int pid = shell.RunsSince(from, to) ? shell.ConsoleHost() : -1;
      if (pid < 0) return "unbound";
      if (pid == 0) return "pending";
      // A starting process may name another console host until it has connected to its own.
      using (var host = new Opened(pid, Query)) {
        Entry listed;
        if (!host.RunsSince(from, to) || !Snapshot().TryGetValue(pid, out listed)) return "pending";
        return listed.Parent == bridge && listed.Created == host.Created ? "bound " + pid + ":" + host.Created : "pending";
      }
    }
  }

  // The processes attached to a console, or null when one that might be among them couldn't be examined.
  // An empty console can never fill again, so an empty answer stays true.
  public static string Members(int hostPid, long since, int shell) {
    long began = DateTime.UtcNow.ToFileTimeUtc();
    var all = Snapshot();
    Entry host;
    if (!all.TryGetValue(hostPid, out host)) return null;
    var members = new List<string>();
    foreach (var entry in all.Values) {
      if (entry.Pid == 0 || entry == host || entry.Pid == Self.Id) continue;
      if (entry.Session != host.Session || entry.Created < since || !MayDescend(all, entry, shell, since)) continue;
      using (var process = new Opened(entry.Pid, Query)) {
        if (!process.Readable || process.Created != entry.Created) return null;
        // One that exited during the scan may have started another that the list doesn't hold.
        if (process.Exited && (process.ExitedAt >= began || process.ExitedAt == 0)) return null;
        if (process.Exited) continue;
        int console = process.ConsoleHost();
        if (console < 0) return null;
        if (console == hostPid) members.Add(entry.Pid + ":" + entry.Created);
      }
    }
    return string.Join(";", members);
  }

  // Where the lineage is lost, the answer is yes.
  static bool MayDescend(Dictionary<int, Entry> all, Entry entry, int shell, long since) {
    for (int step = 0; step < 1024; step++) {
      Entry parent;
      if (entry.Parent == shell || !all.TryGetValue(entry.Parent, out parent) || parent.Created > entry.Created) return true;
      if (parent.Created < since) return false;
      entry = parent;
    }
    return true;
  }

  public static int EndMembers(int hostPid, string list) {
    int ended = 0;
    foreach (var item in list.Split(';')) {
      if (item == "") continue;
      var parts = item.Split(':');
      long created = long.Parse(parts[1]);
      using (var process = new Opened(int.Parse(parts[0]), Query | Terminate))
        if (process.RunsSince(created, created) && process.ConsoleHost() == hostPid && TerminateProcess(process.Handle, 1)) ended++;
    }
    return ended;
  }

  static Dictionary<int, Entry> Snapshot() {
    if (IntPtr.Size != 8) throw new Exception("Not a 64-bit process.");
    for (int size = 1 << 20, tries = 0; tries < 8; tries++) {
      IntPtr buffer = Marshal.AllocHGlobal(size);
      try {
        int needed, status = NtQuerySystemInformation(5, buffer, size, out needed);
        if (status == 0) return ReadEntries(buffer);
        // Anything but "the buffer is too small".
        if (status != unchecked((int)0xC0000004)) throw new Exception("No process list.");
        size = Math.Max(size * 2, needed + 65536);
      } finally { Marshal.FreeHGlobal(buffer); }
    }
    throw new Exception("The process list is still growing.");
  }

  // SYSTEM_PROCESS_INFORMATION records in their 64-bit layout, each beginning with the way to the next.
  static Dictionary<int, Entry> ReadEntries(IntPtr at) {
    var all = new Dictionary<int, Entry>();
    for (int next = 1; next != 0; at += next) {
      int pid = Marshal.ReadInt32(at, 80);
      all[pid] = new Entry { Pid = pid, Parent = Marshal.ReadInt32(at, 88), Created = Marshal.ReadInt64(at, 32), Session = Marshal.ReadInt32(at, 100) };
      next = Marshal.ReadInt32(at);
    }
    return all;
  }
}
