/*
 * Holds a started shell back until the host has agreed a second time. The script in front of the
 * command compares path and identity of the current folder with the approved ones, writes one byte
 * to descriptor 3 and waits for one byte back. On the host's side the ready byte starts a new
 * validation under the permit, and only its success sends the grant. The child therefore needs a
 * two-way pipe at index 3 of its stdio.
 */
import type { ChildProcess } from 'node:child_process';
import type { Duplex } from 'node:stream';
import {
  isRemoteControllerBoundToSession,
  refreshRemoteControllerBoundToSession,
} from '../../shared/remote-controller.ts';
import { shellQuote } from '../../shared/shell-quote.ts';
import type { FolderIdentity } from '../permissions/folder-identity.ts';
import { currentToolInvocation } from '../tool-execution/invocation-context.ts';
import { type ConsumedShellPermit, runUnderShellPermit } from './permit.ts';

// Between the approval of a command and its first step somebody could put another folder in place of the one that was
// approved. So the shell first shows where it really is, and starts the command only when the host says so.

const HOST_GATE_DESCRIPTOR = 3;
export const GATE_REFUSAL =
  'the folder, the rules or the person in charge changed after the command was allowed, so it did not run';

const REFUSED = 126;

/**
 * One byte each way. A shell in the wrong folder writes `C` instead, and the host refuses whatever
 * isn't `R`.
 */
const READY = 'R';
const GRANT = 'G';
const DENIAL = 'D';

/** What goes in front of the command. Nothing on systems where a shell can't show it. */
export function buildHostExecutionGateScript(
  { realPath, file }: FolderIdentity,
  dialect: 'bash' | 'powershell',
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  if (platform !== 'linux' && platform !== 'darwin') return undefined;
  // macOS has the BSD stat, Linux the GNU one. Both print device and inode as `device:inode`, and
  // `file` has to have that same form to match.
  const statArguments = platform === 'darwin' ? ['-f', '%d:%i', '.'] : ['-L', '-c', '%d:%i', '--', '.'];
  return dialect === 'bash' ? bashGate(realPath, file, statArguments) : powerShellGate(realPath, file, statArguments);
}

/**
 * The order matters: compare, report, wait, close, and only then the command, which so doesn't
 * inherit the pipe. If the host goes away, `read` leaves the variable empty; that isn't `G`, and
 * the shell exits with 126.
 */
function bashGate(realPath: string, identity: string, statArguments: readonly string[]): string {
  const stat = ['/usr/bin/stat', ...statArguments.map(shellQuote)].join(' ');
  const leave = `exec 3>&- 3<&-; exit ${REFUSED}`;
  return [
    // The dot keeps a line break at the end of the path.
    `if [ "$(/bin/pwd -P; printf .)" != ${shellQuote(`${realPath}\n.`)} ] || ` +
      `[ "$(${stat} 2>/dev/null)" != ${shellQuote(identity)} ]; then printf C >&3; ${leave}; fi`,
    `printf ${READY} >&3 || { ${leave}; }`,
    `IFS= read -r -n 1 qorHostHandoff <&3; exec 3>&- 3<&-`,
    `if [ "$qorHostHandoff" != ${GRANT} ]; then unset qorHostHandoff; exit ${REFUSED}; fi`,
    'unset qorHostHandoff; ',
  ].join('; ');
}

function powerShellGate(realPath: string, identity: string, statArguments: readonly string[]): string {
  const quote = (text: string) => `'${text.replaceAll("'", "''")}'`;
  // Bytes go out as numbers, `R` as 82. At the end of the stream ReadByte gives -1, which isn't
  // the 71 of `G`, so a vanished host means no here too.
  const write = (byte: string) => `$qorHostControl.WriteByte(${byte.charCodeAt(0)}); $qorHostControl.Flush()`;
  return (
    `$qorHostControl = $null; try { ` +
    `$qorHostHandle = [Microsoft.Win32.SafeHandles.SafeFileHandle]::new([IntPtr]${HOST_GATE_DESCRIPTOR}, $true); ` +
    `$qorHostControl = [IO.FileStream]::new($qorHostHandle, [IO.FileAccess]::ReadWrite, 1); ` +
    `$qorCwdPath = [Environment]::CurrentDirectory; ` +
    `$qorCwdIdentity = & /usr/bin/stat ${statArguments.map(quote).join(' ')}; ` +
    `if ($LASTEXITCODE -ne 0 -or $qorCwdPath -cne ${quote(realPath)} -or $qorCwdIdentity -cne ${quote(identity)}) ` +
    `{ ${write('C')}; exit ${REFUSED} }; ` +
    `${write(READY)}; $qorHostGrant = $qorHostControl.ReadByte() } catch { exit ${REFUSED} } ` +
    `finally { if ($qorHostControl) { $qorHostControl.Dispose() } }; ` +
    `if ($qorHostGrant -ne ${GRANT.charCodeAt(0)}) { exit ${REFUSED} }; ` +
    `Remove-Variable qorHostHandle, qorHostControl, qorCwdPath, qorCwdIdentity, qorHostGrant; `
  );
}

export interface HostExecutionGate {
  /** The command did not run. */
  readonly rejected: boolean;
  dispose(): void;
}

/** The host's side of the question. */
export function attachHostExecutionGate(child: ChildProcess, permit: ConsumedShellPermit): HostExecutionGate {
  const invocation = currentToolInvocation();
  const authority = invocation?.permissionContext.remoteControllerAuthority;
  const sessionId = invocation?.sessionId;
  const pipe = child.stdio[HOST_GATE_DESCRIPTOR] as Duplex | null | undefined;
  // Goes from waiting over validating to granted or rejected, and the last two are final. Without
  // a pipe nobody can ask, so it starts as rejected.
  let state: 'waiting' | 'validating' | 'granted' | 'rejected' = pipe ? 'waiting' : 'rejected';
  const canWrite = () => pipe?.destroyed === false && pipe.writable;

  const reject = () => {
    if (state === 'granted' || state === 'rejected') return;
    state = 'rejected';
    if (canWrite()) pipe!.end(DENIAL);
  };
  const grant = () => {
    // Validation takes time, in which the child may have ended or the gate been disposed of. So
    // everything is asked again right before the write, with no await in between.
    const isAllowed =
      isRemoteControllerBoundToSession(authority, sessionId) &&
      state === 'validating' &&
      canWrite() &&
      child.exitCode === null &&
      child.signalCode === null;
    if (!isAllowed) return false;
    state = 'granted';
    pipe!.end(GRANT);
    return true;
  };
  const validate = async () => {
    const isGranted = await runUnderShellPermit(permit, grant, async () => {
      if (!(await refreshRemoteControllerBoundToSession(authority, sessionId))) {
        throw new Error('remote-controller-revoked');
      }
    });
    if (!isGranted) reject();
  };
  pipe?.on('data', (data: Buffer) => {
    // A second byte is refused as well, whether it comes in the same chunk (`RR` isn't `R`) or
    // during validation. After a grant, reject does nothing.
    if (state !== 'waiting' || String(data) !== READY) return reject();
    state = 'validating';
    validate().catch(reject);
  });
  pipe?.on('end', reject);
  // Without a listener an error of the pipe would be thrown. One that comes after the grant
  // doesn't take it back.
  pipe?.on('error', () => {
    if (state !== 'granted') state = 'rejected';
  });
  return {
    get rejected() {
      // Also true while the question is still open, so it tells something only once the child is
      // done.
      return state !== 'granted';
    },
    dispose() {
      reject();
      pipe?.destroy();
    },
  };
}
