/*
 * Builds a temporary home and two fake windows, and registers the real workspace and attach
 * handlers against them. A request made with ask or askAs runs the handler stored for its channel,
 * which works on a real WorkspaceRoots whose sessions, grants and live scopes are fakes. Tests
 * steer those fakes and read their traces through the shared objects that openWindows returns.
 * Importing the module already changes the environment and the working directory of the process,
 * so leave has to run at the end.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AppWindow } from '../../../desktop/types.ts';
import { registerAppWindow } from '../../windows/app-windows.ts';
import type { LiveScopeOwner } from '../../workspace/live-scopes.ts';
import { type PathGrant, type ProjectSessions, WorkspaceRoots } from '../../workspace/workspace-roots.ts';
import { registerAttachIpc } from '../attach/register-attach-ipc.ts';
import { createIpc } from '../handle.ts';
import type { MessageSender } from '../messages.ts';
import { registerWorkspaceIpc } from './register-workspace-ipc.ts';

// Both domains as a window reaches them, over real folders. What the user picks in dialogs is set here.
export const home = realpathSync(mkdtempSync(join(tmpdir(), 'qor-workspace-ipc-')));
/**
 * The home was resolved through realpathSync, so paths built here can be compared directly with
 * the real paths in answers, even where the system's temporary folder is a link.
 */
export const at = (...names: string[]) => join(home, ...names);
const startFolder = process.cwd();
process.env.QOR_HOME = at('.own');
for (const folder of ['.own/workspace', '.own/skills']) mkdirSync(at(folder), { recursive: true });
process.chdir(at('.own/workspace'));

export function leave(): void {
  // Leaves the folder first, as the working directory lies inside the tree that is deleted next.
  process.chdir(startFolder);
  rmSync(home, { recursive: true });
}

/**
 * Reads the file anew at each call, so a test sees what was really written and not what is held in
 * memory.
 */
export const storedPermissions = () =>
  JSON.parse(readFileSync(at('.own/settings.json'), 'utf8')).permissions as Record<string, unknown[]>;

export function openWindows() {
  const picked: { folders: string[]; files: string[] } = { folders: [], files: [] };
  const makeWindow = (id: number) => {
    const contents = { id, kind: 'window' as const, destroyed: false, givenPaths: new Set<string>(), send: () => {} };
    // Reads the picked lists only when a dialog opens, so a test can replace them between
    // requests.
    const dialogs = { openFolders: async () => picked.folders, openFiles: async () => picked.files };
    return { id, contents, dialogs, destroyed: false, on: () => () => {} };
  };
  const [main, second] = [makeWindow(1), makeWindow(2)];
  for (const window of [main, second]) registerAppWindow(window as unknown as AppWindow);
  const from = ({ contents }: ReturnType<typeof makeWindow>, isMain = true): MessageSender => ({
    contents,
    frame: { isMain, url: 'isolated-app://abc/renderer/index.html' },
  });

  // The closures below hold on to these objects. Tests have to change them in place.
  const grants: PathGrant[] = [];
  const calls: string[] = [];
  const counts = { sessions: 0, turns: 0 };
  const faults = { detach: false };
  const sessions: ProjectSessions = {
    countSessionsInProject: () => counts.sessions,
    detachSessionsFromProject: async (root) => {
      // Throws before recording, so the calls list names only detaches that went through.
      if (faults.detach) throw new Error('disk');
      calls.push(`detach ${root}`);
      return counts.sessions;
    },
    reattachProjectRoot: (root) => void calls.push(`reattach ${root}`),
  };
  const owner: LiveScopeOwner = {
    revokeWorkspaceRoot: () => ({ sessionDirectoriesRemoved: 1, turnDirectoriesRemoved: 1 }),
    countTurnsAbortedByWorkspaceRootRemoval: () => counts.turns,
  };
  const below = (root: string) => grants.filter(({ path }) => path.startsWith(root));
  const workspaceRoots = new WorkspaceRoots({
    permissionManager: {
      // The filtered list is a copy, so splicing does not disturb the loop. Each index is looked
      // up anew because earlier splices shift the rest.
      prunePathGrantsUnderRoot: (root) => below(root).map((grant) => grants.splice(grants.indexOf(grant), 1)[0]!),
      countPathGrantsUnderRoot: (root) => below(root).length,
    },
    sessionStores: [sessions],
    listedSessionStores: [sessions],
    liveScopeOwners: () => [owner],
  });

  const rows: { sessionId: string; type: string; input?: string }[] = [];
  const opened: string[] = [];
  const opener = async (path: string) => void opened.push(path);
  const answers = new Map<string, (sender: MessageSender, ...args: unknown[]) => unknown>();
  // Both kinds of handler land in one map, so asking looks the same for each.
  const add = (channel: string, answer: (sender: MessageSender, ...args: any[]) => unknown) =>
    void answers.set(channel, answer);
  const windows = { getMainWindow: () => main, getAppWindows: () => [main, second] };
  const auditLogger = { log: (row: (typeof rows)[number]) => void rows.push(row) };
  const ipc = createIpc({ messages: { handle: add, handleSync: add, on: () => () => {} }, ...windows, auditLogger });
  const desktop = { fileOpener: { openPath: opener, showInFolder: opener } };
  const context = { ...ipc, ...windows, workspaceRoots, auditLogger, desktop };
  // Registration fills the map of answers; a request before it would find no handler to call.
  registerWorkspaceIpc(context);
  registerAttachIpc(context);

  const askAs = (sender: MessageSender, channel: string, ...args: unknown[]): Promise<any> =>
    Promise.resolve(answers.get(channel)!(sender, ...args));
  const ask = (channel: string, ...args: unknown[]) => askAs(from(main), channel, ...args);
  return {
    workspaceRoots,
    auditLogger,
    ask,
    askAs,
    from,
    main,
    second,
    picked,
    grants,
    calls,
    counts,
    faults,
    rows,
    opened,
    channels: answers,
  };
}
