import {
  QOR_HOME_CONFIGURATION_MARKER,
  QOR_HOME_CONFIGURATION_MARKER_CONTENT,
  QOR_HOME_CONFIGURATION_SOURCES,
  QOR_HOME_TRUST_MANIFEST,
} from '../qor-home.ts';

// What Windows PowerShell cannot do by itself: open each folder relative to its parent without following a link, and
// change access lists, files and names through what is open. PowerShell compiles it, as C# 5, at each run.
// It compiles, but it has never run on Windows: try it there before anybody relies on it.
export const HOME_DIRECTORY_DACL = String.raw`
using System;
using System.Collections.Generic;
using System.ComponentModel;
using System.IO;
using System.Runtime.InteropServices;
using System.Security.AccessControl;
using System.Security.Cryptography;
using System.Security.Principal;
using System.Text;
using System.Text.RegularExpressions;
using Microsoft.Win32.SafeHandles;

public static class HomeDirectoryDacl {
  const int FullControl = 2032127;
  const uint ReadData = 0x1, WriteData = 0x2, Traverse = 0x20, ReadAttributes = 0x80, Delete = 0x10000,
    ReadControl = 0x20000, WriteDac = 0x40000, WriteOwner = 0x80000, Synchronize = 0x100000;
  const uint FolderAccess = ReadData | Traverse | ReadAttributes | ReadControl;
  const uint Existing = 1, New = 2;
  const uint AsFolder = 0x1, Waiting = 0x20, AsFile = 0x40, ForBackup = 0x4000, NotFollowing = 0x200000;
  const uint ShareReadWrite = 3; // without delete: nobody can put another folder in its place meanwhile
  const uint OwnerPart = 1, DaclPart = 4;
  const string RecoveryPrefix = "Configuration requires recovery: ";

  static readonly SecurityIdentifier Administrators = new SecurityIdentifier("S-1-5-32-544");
  static readonly SecurityIdentifier LocalSystem = new SecurityIdentifier("S-1-5-18");
  static readonly List<string> warnings = new List<string>();

  public static string[] CleanupWarnings { get { return warnings.ToArray(); } }

  // Opening

  public static SafeFileHandle OpenHome(string path, SecurityIdentifier user, bool create) {
    string root = Path.GetPathRoot(path);
    string prefix = root.StartsWith(@"\\") ? @"\??\UNC\" + root.Substring(2).TrimEnd('\\') + @"\" : @"\??\" + root;
    string[] names = path.Substring(root.Length).Split(new[] { '\\', '/' }, StringSplitOptions.RemoveEmptyEntries);
    SafeFileHandle folder = OpenFolder(null, prefix, Traverse | ReadAttributes);
    for (int index = 0; index < names.Length; index++) {
      bool isLast = index == names.Length - 1;
      using (SafeFileHandle parent = folder) {
        if (parent == null) throw new IOException("Directory does not exist");
        uint access = isLast ? FolderAccess | WriteDac : Traverse | ReadAttributes;
        folder = OpenFolder(parent, names[index], access);
        if (folder == null && isLast && create) folder = CreateFolder(parent, names[index], user);
      }
    }
    if (folder == null) throw new IOException("Directory does not exist");
    return folder;
  }

  public static SafeFileHandle OpenRelative(SafeFileHandle home, string leaf, SecurityIdentifier user) {
    return OpenFolder(home, leaf, FolderAccess);
  }

  static SafeFileHandle OpenFolder(SafeFileHandle parent, string name, uint access) {
    return RefuseLink(Open(parent, name, access, Existing, AsFolder, null), name);
  }

  static SafeFileHandle CreateFolder(SafeFileHandle parent, string name, SecurityIdentifier user) {
    return Open(parent, name, FolderAccess | WriteDac, New, AsFolder, Bytes(OwnerOnly(user)));
  }

  static SafeFileHandle RefuseLink(SafeFileHandle handle, string name) {
    if (handle == null || !IsLink(handle)) return handle;
    handle.Dispose();
    throw new IOException("\"" + name + "\" is a link or junction");
  }

  static SafeFileHandle Open(SafeFileHandle parent, string name, uint access, uint disposition, uint kind, byte[] security) {
    IntPtr text = Marshal.StringToHGlobalUni(name);
    IntPtr label = Marshal.AllocHGlobal(Marshal.SizeOf(typeof(UnicodeString)));
    GCHandle descriptor = GCHandle.Alloc(security ?? new byte[1], GCHandleType.Pinned);
    try {
      UnicodeString unicode = new UnicodeString();
      unicode.Length = (ushort)(name.Length * 2);
      unicode.MaximumLength = (ushort)(name.Length * 2 + 2);
      unicode.Buffer = text;
      Marshal.StructureToPtr(unicode, label, false);
      ObjectAttributes attributes = new ObjectAttributes();
      attributes.Length = Marshal.SizeOf(typeof(ObjectAttributes));
      attributes.Root = parent == null ? IntPtr.Zero : parent.DangerousGetHandle();
      attributes.Name = label;
      attributes.Attributes = 0x40; // letter case does not count
      attributes.Security = security == null ? IntPtr.Zero : descriptor.AddrOfPinnedObject();
      SafeFileHandle handle;
      IoStatus status;
      int result = NtCreateFile(out handle, access | Synchronize, ref attributes, out status, IntPtr.Zero, 0,
        ShareReadWrite, disposition, kind | Waiting | ForBackup | NotFollowing, IntPtr.Zero, 0);
      GC.KeepAlive(parent);
      if (result >= 0) return handle;
      if (result == unchecked((int)0xC0000034) || result == unchecked((int)0xC000003A)) return null; // not there
      throw new IOException(name + ": " + new Win32Exception(RtlNtStatusToDosError(result)).Message);
    } finally {
      descriptor.Free();
      Marshal.FreeHGlobal(label);
      Marshal.FreeHGlobal(text);
    }
  }

  // Access lists

  public static RawSecurityDescriptor Read(SafeFileHandle handle) {
    int length;
    GetKernelObjectSecurity(handle, OwnerPart | DaclPart, null, 0, out length);
    byte[] bytes = new byte[length];
    if (!GetKernelObjectSecurity(handle, OwnerPart | DaclPart, bytes, length, out length)) throw new Win32Exception();
    return new RawSecurityDescriptor(bytes, 0);
  }

  public static bool RootSafe(RawSecurityDescriptor dacl, SecurityIdentifier user, bool elevated, int readOnlyRights) {
    if (!IsProtected(dacl) || !IsOwned(dacl, user, elevated)) return false;
    List<CommonAce> own = new List<CommonAce>();
    foreach (CommonAce entry in Allowing(dacl)) {
      if (entry.SecurityIdentifier == user) own.Add(entry);
      else if ((entry.AceFlags & AceFlags.InheritanceFlags) != 0 || (Rights(entry) & ~readOnlyRights) != 0) return false;
    }
    return IsOwnerOnly(own, user);
  }

  public static bool RepairInheritedRoot(SafeFileHandle home, SecurityIdentifier user, bool elevated, int readOnlyRights) {
    RawSecurityDescriptor dacl = Read(home);
    if (IsProtected(dacl) || dacl.Owner != user) return false;
    bool hasOwn = false;
    foreach (CommonAce entry in Entries(dacl)) {
      bool isOwn = entry.SecurityIdentifier == user;
      bool isInherited = (entry.AceFlags & AceFlags.Inherited) != 0;
      if (!isInherited && !(isOwn && entry.AceType == AceType.AccessAllowed)) return false;
      if (!isOwn && entry.SecurityIdentifier != LocalSystem && entry.SecurityIdentifier != Administrators) return false;
      hasOwn |= isOwn;
    }
    if (hasOwn) Write(home, DaclPart, OwnerOnly(user));
    return hasOwn;
  }

  public static string ReinheritWorkspace(SafeFileHandle home, SecurityIdentifier user) {
    try {
      using (SafeFileHandle folder = OpenFolder(home, "workspace", FolderAccess | WriteDac)) {
        if (folder == null) return "missing";
        RawSecurityDescriptor now = Read(folder);
        RawSecurityDescriptor wanted = Inherited(user, true);
        int place = 0; // what somebody granted there on purpose stays, and is judged by the caller
        foreach (CommonAce entry in Entries(now)) {
          if ((entry.AceFlags & AceFlags.Inherited) == 0) wanted.DiscretionaryAcl.InsertAce(place++, entry);
        }
        if (!IsProtected(now) && IsSame(now.DiscretionaryAcl, wanted.DiscretionaryAcl)) return "inherited";
        Write(folder, DaclPart, wanted);
        return "rewritten";
      }
    } catch (Exception) {
      return "unavailable";
    }
  }

  public static bool ParentMatches(SafeFileHandle home, string path, SecurityIdentifier user) {
    using (SafeFileHandle parent = OpenHome(Path.GetDirectoryName(path), user, false)) {
      FileInformation a = Information(home), b = Information(parent);
      return a.Volume == b.Volume && a.IndexHigh == b.IndexHigh && a.IndexLow == b.IndexLow;
    }
  }

  public static void ClaimRuntimeRoot(SafeFileHandle home, string leaf, SecurityIdentifier user) {
    using (SafeFileHandle folder = OpenFolder(home, leaf, WriteOwner | ReadControl | ReadAttributes)) {
      if (folder != null && Read(folder).Owner != user) Write(folder, OwnerPart, OwnerOnly(user));
    }
  }

  // Answers -1 when there was nothing to repair, also at an earlier start whose notice the user has not seen.
  public static int Repair(SafeFileHandle home, string leaf, SecurityIdentifier user, bool elevated, string homePath) {
    warnings.Clear();
    using (SafeFileHandle folder = OpenFolder(home, leaf, FolderAccess | WriteDac)) {
      if (folder == null) {
        CreateFolder(home, leaf, user).Dispose();
        return -1;
      }
      RawSecurityDescriptor dacl = Read(folder);
      if (!IsOwned(dacl, user, elevated)) throw new IOException("\"" + leaf + "\" is owned by another account");
      if (IsProtected(dacl) && IsOwnerOnly(Allowing(dacl), user)) {
        byte[] pending = ReadFile(home, RepairNotice(leaf));
        int count;
        return pending != null && int.TryParse(Encoding.UTF8.GetString(pending), out count) ? count : -1;
      }
      Write(folder, DaclPart, OwnerOnly(user));
      int skipped = CloseChildren(folder, user, Path.Combine(homePath, leaf));
      Replace(home, RepairNotice(leaf), Encoding.UTF8.GetBytes(skipped.ToString()));
      return skipped;
    }
  }

  public static void AcknowledgeRepair(string home, string name, SecurityIdentifier user, bool elevated) {
    using (SafeFileHandle folder = OpenHome(home, user, false)) Remove(folder, RepairNotice(name));
  }

  static string RepairNotice(string leaf) { return ".repaired-" + leaf; }

  static int CloseChildren(SafeFileHandle folder, SecurityIdentifier user, string path) {
    int skipped = 0;
    foreach (string name in Names(folder)) {
      string childPath = Path.Combine(path, name);
      try {
        using (SafeFileHandle child = Open(folder, name, FolderAccess | WriteDac, Existing, 0, null)) {
          if (child == null) continue;
          if (IsLink(child)) { skipped++; continue; }
          bool isFolder = IsFolder(child);
          Write(child, DaclPart, Inherited(user, isFolder));
          if (isFolder) skipped += CloseChildren(child, user, childPath);
        }
      } catch (Exception error) {
        warnings.Add("Directory entry \"" + childPath + "\" could not be closed: " + error.Message);
      }
    }
    return skipped;
  }

  static bool IsProtected(RawSecurityDescriptor dacl) {
    return (dacl.ControlFlags & ControlFlags.DiscretionaryAclProtected) != 0;
  }

  static bool IsOwned(RawSecurityDescriptor dacl, SecurityIdentifier user, bool elevated) {
    return dacl.Owner == user || (elevated && dacl.Owner == Administrators);
  }

  static bool IsOwnerOnly(List<CommonAce> allowing, SecurityIdentifier user) {
    return allowing.Count == 1 && allowing[0].SecurityIdentifier == user && allowing[0].AccessMask == FullControl
      && allowing[0].AceFlags == (AceFlags.ObjectInherit | AceFlags.ContainerInherit);
  }

  static List<CommonAce> Allowing(RawSecurityDescriptor dacl) {
    return Entries(dacl).FindAll(entry => entry.AceType == AceType.AccessAllowed);
  }

  static List<CommonAce> Entries(RawSecurityDescriptor dacl) {
    if (dacl.DiscretionaryAcl == null) throw new IOException("Unrestricted directory DACL");
    List<CommonAce> entries = new List<CommonAce>();
    foreach (GenericAce ace in dacl.DiscretionaryAcl) {
      CommonAce entry = ace as CommonAce;
      if (entry == null || (entry.AceType != AceType.AccessAllowed && entry.AceType != AceType.AccessDenied))
        throw new IOException("Unsupported directory DACL entry");
      entries.Add(entry);
    }
    return entries;
  }

  static int Rights(CommonAce entry) {
    uint mask = unchecked((uint)entry.AccessMask);
    uint rights = mask & 0x0FFFFFFF;
    if ((mask & 0x80000000) != 0) rights |= 0x120089;
    if ((mask & 0x40000000) != 0) rights |= 0x120116;
    if ((mask & 0x20000000) != 0) rights |= 0x1200A0;
    if ((mask & 0x10000000) != 0) rights |= 0x1F01FF;
    return unchecked((int)rights);
  }

  static bool IsSame(RawAcl a, RawAcl b) {
    byte[] left = new byte[a.BinaryLength], right = new byte[b.BinaryLength];
    a.GetBinaryForm(left, 0);
    b.GetBinaryForm(right, 0);
    return Convert.ToBase64String(left) == Convert.ToBase64String(right);
  }

  static RawSecurityDescriptor OwnerOnly(SecurityIdentifier user) {
    return new RawSecurityDescriptor("O:" + user.Value + "D:PAI(A;OICI;FA;;;" + user.Value + ")");
  }

  static RawSecurityDescriptor Inherited(SecurityIdentifier user, bool isFolder) {
    return new RawSecurityDescriptor("O:" + user.Value + "D:AI(A;" + (isFolder ? "OICIID" : "ID") + ";FA;;;" + user.Value + ")");
  }

  static byte[] Bytes(RawSecurityDescriptor descriptor) {
    byte[] bytes = new byte[descriptor.BinaryLength];
    descriptor.GetBinaryForm(bytes, 0);
    return bytes;
  }

  static void Write(SafeFileHandle handle, uint part, RawSecurityDescriptor descriptor) {
    if (!SetKernelObjectSecurity(handle, part, Bytes(descriptor))) throw new Win32Exception();
  }

  // Files below an open folder

  public static void RemoveItem(string anchor, string[] segments, SecurityIdentifier user) {
    SafeFileHandle folder = OpenHome(anchor, user, false);
    for (int index = 0; index < segments.Length - 1 && folder != null; index++) {
      using (SafeFileHandle parent = folder) folder = OpenFolder(parent, segments[index], FolderAccess);
    }
    if (folder == null) return;
    using (folder) Remove(folder, segments[segments.Length - 1]);
  }

  static void Remove(SafeFileHandle folder, string name) {
    using (SafeFileHandle item = Open(folder, name, ReadData | ReadAttributes | Delete, Existing, 0, null)) {
      if (item == null) return;
      if (IsFolder(item) && !IsLink(item)) foreach (string child in Names(item)) Remove(item, child);
      if (!SetFileInformationByHandle(item, 4, new byte[] { 1 }, 1)) throw new Win32Exception();
    }
  }

  static byte[] ReadFile(SafeFileHandle folder, string name) {
    SafeFileHandle handle = RefuseLink(Open(folder, name, ReadData | ReadAttributes, Existing, AsFile, null), name);
    if (handle == null) return null;
    using (FileStream stream = new FileStream(handle, FileAccess.Read, 4096, false)) {
      if (stream.Length > 4194304) throw new IOException("Source changed or is too large");
      MemoryStream bytes = new MemoryStream();
      stream.CopyTo(bytes);
      return bytes.ToArray();
    }
  }

  // The new file is renamed while it is open, into the folder that is open.
  static void Replace(SafeFileHandle folder, string name, byte[] bytes) {
    string temporary = "." + name + ".migration-" + Guid.NewGuid().ToString("N");
    SafeFileHandle handle = Open(folder, temporary, WriteData | ReadAttributes | Delete, New, AsFile, null);
    using (FileStream stream = new FileStream(handle, FileAccess.Write, 4096, false)) {
      stream.Write(bytes, 0, bytes.Length);
      stream.Flush(true);
      byte[] text = Encoding.Unicode.GetBytes(name);
      int root = IntPtr.Size, length = 2 * IntPtr.Size;
      byte[] request = new byte[length + 4 + text.Length + 2];
      request[0] = 1; // replaces what is there
      Array.Copy(BitConverter.GetBytes(folder.DangerousGetHandle().ToInt64()), 0, request, root, IntPtr.Size);
      BitConverter.GetBytes(text.Length).CopyTo(request, length);
      text.CopyTo(request, length + 4);
      IoStatus status;
      int result = NtSetInformationFile(handle, out status, request, request.Length, 10);
      if (result >= 0) return;
      SetFileInformationByHandle(handle, 4, new byte[] { 1 }, 1);
      throw new IOException(name + ": " + new Win32Exception(RtlNtStatusToDosError(result)).Message);
    }
  }

  static List<string> Names(SafeFileHandle folder) {
    List<string> names = new List<string>();
    byte[] buffer = new byte[65536];
    for (int request = 15; GetFileInformationByHandleEx(folder, request, buffer, buffer.Length); request = 14) {
      for (int at = 0; ; at += BitConverter.ToInt32(buffer, at)) {
        string name = Encoding.Unicode.GetString(buffer, at + 68, BitConverter.ToInt32(buffer, at + 60));
        if (name != "." && name != "..") names.Add(name);
        if (BitConverter.ToInt32(buffer, at) == 0) break;
      }
    }
    if (Marshal.GetLastWin32Error() != 18) throw new Win32Exception(); // anything but "no more files"
    return names;
  }

  static FileInformation Information(SafeFileHandle handle) {
    FileInformation information;
    if (!GetFileInformationByHandle(handle, out information)) throw new Win32Exception();
    return information;
  }

  static bool IsLink(SafeFileHandle handle) { return (Information(handle).Attributes & 0x400) != 0; }
  static bool IsFolder(SafeFileHandle handle) { return (Information(handle).Attributes & 0x10) != 0; }

  // The configuration folder

  static SafeFileHandle OpenConfiguration(SafeFileHandle home, string directory, SecurityIdentifier user, bool elevated) {
    SafeFileHandle folder = OpenFolder(home, directory, FolderAccess) ?? CreateFolder(home, directory, user);
    RawSecurityDescriptor dacl = Read(folder);
    if (IsProtected(dacl) && IsOwned(dacl, user, elevated) && IsOwnerOnly(Allowing(dacl), user)) return folder;
    folder.Dispose();
    throw new IOException("Configuration boundary protection is unverified");
  }

  // An invalid marker is what an interrupted start leaves: without it the next commit finishes the folder.
  public static bool RecoverConfigurationCommit(string path, SecurityIdentifier user, bool elevated) {
    using (SafeFileHandle home = OpenHome(path, user, false))
    using (SafeFileHandle folder = OpenConfiguration(home, "config", user, elevated)) {
      byte[] marker = ReadFile(folder, Marker);
      if (marker == null) return false;
      if (Encoding.UTF8.GetString(marker) == MarkerContent) return true;
      Remove(folder, Marker);
      return false;
    }
  }

  public static string[] CommitConfiguration(string homePath, string directory, string[] names, SecurityIdentifier user,
      bool elevated, string[] contents, string manifest) {
    using (SafeFileHandle home = OpenHome(homePath, user, false))
    using (SafeFileHandle folder = OpenConfiguration(home, directory, user, elevated)) {
      List<int> missing = new List<int>();
      List<string> conflicts = new List<string>();
      for (int index = 0; index < names.Length; index++) {
        byte[] found = null;
        bool isFile = true;
        try { found = ReadFile(folder, names[index]); } catch (IOException) { isFile = false; }
        if (isFile && found == null) missing.Add(index);
        else if (!isFile || Encoding.UTF8.GetString(found) != contents[index])
          conflicts.Add(RecoveryPrefix + Path.Combine(homePath, directory, names[index]));
      }
      if (conflicts.Count > 0) return conflicts.ToArray();
      foreach (int index in missing) Replace(folder, names[index], Encoding.UTF8.GetBytes(contents[index]));
      Replace(folder, Sources, Encoding.UTF8.GetBytes("{}"));
      Replace(folder, Manifest, Encoding.UTF8.GetBytes(manifest));
      Replace(folder, Marker, Encoding.UTF8.GetBytes(MarkerContent)); // last: until then the next start goes on here
      return new string[0];
    }
  }

  public static string[] CleanupConfiguration(string homePath, string directory, string[] names, SecurityIdentifier user,
      bool elevated) {
    List<string> diagnostics = new List<string>();
    using (SafeFileHandle home = OpenHome(homePath, user, false)) {
      string carried = ReadSources(home, directory, diagnostics);
      foreach (string name in names) {
        string path = Path.Combine(homePath, name);
        try {
          byte[] bytes = ReadFile(home, name);
          if (bytes == null || bytes.Length == 0) continue;
          string copy = WasCarried(carried, name, bytes) ? null : Preserve(home, name, bytes);
          byte[] now = ReadFile(home, name);
          if (now == null || Convert.ToBase64String(now) != Convert.ToBase64String(bytes))
            throw new IOException("Legacy configuration changed during preservation");
          Remove(home, name);
          if (copy != null) diagnostics.Add("Legacy configuration preserved at " + Path.Combine(homePath, copy));
        } catch (Exception error) {
          diagnostics.Add(error.Message.Contains("link or junction")
            ? "Legacy configuration is a link or non-regular file: " + path
            : "Legacy configuration cleanup failed at " + path + ": " + error.Message);
        }
      }
    }
    return diagnostics.ToArray();
  }

  static string ReadSources(SafeFileHandle home, string directory, List<string> diagnostics) {
    try {
      using (SafeFileHandle folder = OpenFolder(home, directory, FolderAccess)) {
        byte[] bytes = folder == null ? null : ReadFile(folder, Sources);
        string text = bytes == null ? "{}" : Encoding.UTF8.GetString(bytes).Trim();
        if (!text.StartsWith("{")) throw new IOException("Configuration source record is invalid");
        return text;
      }
    } catch (Exception error) {
      diagnostics.Add("Configuration source record is unavailable: " + error.Message);
      return "{}";
    }
  }

  static bool WasCarried(string sources, string name, byte[] bytes) {
    using (SHA256 hash = SHA256.Create()) {
      string digest = Convert.ToBase64String(hash.ComputeHash(bytes));
      return Regex.IsMatch(sources, "\"" + Regex.Escape(name) + "\"\\s*:\\s*\"" + Regex.Escape(digest) + "\"");
    }
  }

  static string Preserve(SafeFileHandle home, string name, byte[] bytes) {
    string prefix = name + ".post-migration-";
    foreach (string candidate in Names(home)) {
      if (!candidate.StartsWith(prefix, StringComparison.Ordinal)) continue;
      byte[] found = ReadFile(home, candidate);
      if (found != null && Convert.ToBase64String(found) == Convert.ToBase64String(bytes)) return candidate;
    }
    string copy = prefix + DateTime.UtcNow.ToString("yyyyMMdd'T'HHmmssfff'Z'");
    Replace(home, copy, bytes);
    return copy;
  }

  const string Marker = ${JSON.stringify(QOR_HOME_CONFIGURATION_MARKER)};
  const string MarkerContent = ${JSON.stringify(QOR_HOME_CONFIGURATION_MARKER_CONTENT)};
  const string Sources = ${JSON.stringify(QOR_HOME_CONFIGURATION_SOURCES)};
  const string Manifest = ${JSON.stringify(QOR_HOME_TRUST_MANIFEST)};

  // Windows

  [StructLayout(LayoutKind.Sequential)]
  struct UnicodeString { public ushort Length; public ushort MaximumLength; public IntPtr Buffer; }

  [StructLayout(LayoutKind.Sequential)]
  struct ObjectAttributes {
    public int Length; public IntPtr Root; public IntPtr Name; public uint Attributes; public IntPtr Security; public IntPtr Quality;
  }

  [StructLayout(LayoutKind.Sequential)]
  struct IoStatus { public IntPtr Status; public IntPtr Information; }

  [StructLayout(LayoutKind.Sequential, Pack = 4)]
  struct FileInformation {
    public uint Attributes; public long Created; public long Accessed; public long Written; public uint Volume;
    public uint SizeHigh; public uint SizeLow; public uint Links; public uint IndexHigh; public uint IndexLow;
  }

  [DllImport("ntdll.dll")]
  static extern int NtCreateFile(out SafeFileHandle handle, uint access, ref ObjectAttributes attributes, out IoStatus status,
    IntPtr size, uint fileAttributes, uint share, uint disposition, uint options, IntPtr extended, uint extendedLength);

  [DllImport("ntdll.dll")]
  static extern int NtSetInformationFile(SafeFileHandle handle, out IoStatus status, byte[] data, int length, int kind);

  [DllImport("ntdll.dll")]
  static extern int RtlNtStatusToDosError(int status);

  [DllImport("advapi32.dll", SetLastError = true)]
  static extern bool GetKernelObjectSecurity(SafeFileHandle handle, uint part, byte[] descriptor, int length, out int needed);

  [DllImport("advapi32.dll", SetLastError = true)]
  static extern bool SetKernelObjectSecurity(SafeFileHandle handle, uint part, byte[] descriptor);

  [DllImport("kernel32.dll", SetLastError = true)]
  static extern bool GetFileInformationByHandle(SafeFileHandle handle, out FileInformation information);

  [DllImport("kernel32.dll", SetLastError = true)]
  static extern bool GetFileInformationByHandleEx(SafeFileHandle handle, int kind, byte[] data, int length);

  [DllImport("kernel32.dll", SetLastError = true)]
  static extern bool SetFileInformationByHandle(SafeFileHandle handle, int kind, byte[] data, int length);
}
`.trim();
