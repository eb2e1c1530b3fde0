/*
 * Answers four workspace requests: listing a folder, searching files, showing a file in its folder
 * and opening it. Each request reads the current project roots through one wrapper, which also
 * turns unreadable settings into an ordinary failure. Listing, showing and opening then pass the
 * read-scope guard, while opening adds its own checks before it and repeated ones after it. The
 * system opener is optional, and without it showing and opening fail while listing and searching
 * still work.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { IpcFailure } from '../../../contract/ipc-result.ts';
import type { SystemOpener } from '../../../desktop/open-externally.ts';
import { isPathWithin } from '../../../shared/path-within.ts';
import type { DesktopHostServices } from '../../composition/host-services.ts';
import { SettingsUnreadableError } from '../../settings/settings-file.ts';
import { classifyOpenTarget } from '../../workspace/open-target.ts';
import { isPlainPath } from '../../workspace/path-form.ts';
import { guardPreviewReadScope } from '../../workspace/read-scope.ts';
import { openWithoutSwap } from '../../workspace/safe-open.ts';
import type { WorkspaceRoots } from '../../workspace/workspace-roots.ts';
import { isAppWindowSender } from '../guards.ts';
import type { Ipc, IpcNeeds } from '../handle.ts';
import { listFolder } from './list-folder.ts';
import { FileSearch } from './search-files.ts';
import { auditWorkspace, UNAUTHORIZED, type WorkspaceAudit } from './workspace-audit.ts';

/**
 * Declaration merging adds the opener to the host services here, next to the code that needs it.
 */
declare module '../../composition/host-services.ts' {
  interface DesktopHostServices {
    /** Hands a checked file to the program that the system has for it. */
    readonly fileOpener: Pick<SystemOpener, 'openPath' | 'showInFolder'>;
  }
}

export interface FileHandlerNeeds extends Pick<Ipc, 'handle'>, Pick<IpcNeeds, 'getAppWindows'> {
  readonly workspaceRoots: Pick<WorkspaceRoots, 'list' | 'realRootOf'>;
  readonly auditLogger?: WorkspaceAudit | undefined;
  readonly desktop?: Pick<DesktopHostServices, 'fileOpener'> | undefined;
}

const { listDir, searchFiles, reveal, openPath } = CHANNELS.workspace;
const fail = (error: string, message?: string): IpcFailure => ({ ok: false, error, ...(message && { message }) });

export function registerFileHandlers(needs: FileHandlerNeeds): void {
  const { handle, workspaceRoots, desktop, auditLogger } = needs;
  const search = new FileSearch();
  // The roots are read anew per request, so a folder added or removed meanwhile counts at once.
  // The await matters: without it a rejection of work would slip past this catch.
  const withRoots = async <T>(work: (roots: string[]) => Promise<T>): Promise<T | IpcFailure> => {
    try {
      return await work(workspaceRoots.list().map(({ projectRoot }) => projectRoot));
    } catch (error) {
      if (error instanceof SettingsUnreadableError) return fail(error.code);
      throw error;
    }
  };

  handle(listDir, { refusal: { ...UNAUTHORIZED, message: 'sender frame not authorized' } }, async (_sender, path) => {
    if (typeof path !== 'string' || path === '') return fail('not-a-dir', 'path must be a non-empty string');
    return withRoots((roots) => listFolder(path, roots));
  });

  handle(searchFiles, { refusal: UNAUTHORIZED }, async (_sender, query) => {
    if (typeof query !== 'string') return fail('invalid-query');
    return withRoots(async (roots) => ({ ok: true, ...(await search.search(query, roots)) }));
  });

  handle(reveal, { refusal: UNAUTHORIZED }, async (_sender, path) =>
    withRoots(async (roots) => {
      const scope = await guardPreviewReadScope(path, roots);
      if (!scope.ok) return fail(scope.error);
      try {
        // Tested after the scope, so a forbidden path gets its own error even where there is no
        // desktop.
        if (!desktop) return fail('open-failed');
        await desktop.fileOpener.showInFolder(scope.resolved);
        return { ok: true };
      } catch (error) {
        return fail('open-failed', (error as Error).message);
      }
    }),
  );

  handle(openPath, { refusal: UNAUTHORIZED, intent: 'payload' }, async (sender, { projectRoot, path }) => {
    // Splitting at both kinds of slash finds the step up in 'a/../b' and in 'a\\..\\b' alike. A
    // value that is no string gives no names and is left to isPlainPath.
    const names = typeof path === 'string' ? path.split(/[/\\]/) : [];
    if (!isPlainPath(projectRoot) || !isPlainPath(path) || names.includes('.') || names.includes('..')) {
      return fail('invalid-request');
    }
    return withRoots(async (roots) => {
      if (!(await workspaceRoots.realRootOf(projectRoot))) return fail('root-not-registered');
      // Stands before the scope guard so that a link to a server is answered with 'network-target'
      // and not with the general 'path-not-allowed' below.
      if ((await classifyOpenTarget(path)) === 'network') return fail('network-target');
      const scope = await guardPreviewReadScope(path, roots);
      // Apart from 'sensitive-path', the guard's reasons are folded into one, so here a missing
      // file reads like a forbidden one.
      if (!scope.ok) return fail(scope.error === 'sensitive-path' ? scope.error : 'path-not-allowed');

      // The scope result alone is not enough, because the file could be replaced before it is
      // opened. openWithoutSwap therefore asks again about the real path.
      const opened = await openWithoutSwap(path, {
        // The user may take the folder away, or close the window, while the file is being looked at.
        refuses: async (realPath, stage) => {
          // Looked up again on each call, and the file must lie in the project that the request
          // names; lying in another open project is not enough.
          const root = await workspaceRoots.realRootOf(projectRoot);
          if (!root) return 'root-not-registered';
          if (!isPathWithin(root, realPath)) return 'outside-project';
          // The sender is checked at the final stage, as late as possible before the file is
          // handed over.
          return stage === 'final' && !isAppWindowSender(sender, needs) ? 'unauthorized' : undefined;
        },
        open: async (realPath) => {
          if (!desktop) throw new Error('there is no desktop');
          await desktop.fileOpener.openPath(realPath);
        },
      });
      // Requests refused further up leave no row; from here on both outcomes do. A refused file
      // has no opened path, so the row falls back to the one that the guard resolved.
      const row = {
        channel: openPath,
        root: projectRoot,
        path: opened.ok ? opened.path : scope.resolved,
        ok: opened.ok,
      };
      if (opened.ok) auditWorkspace(auditLogger, 'workspace-open-path', row);
      else auditWorkspace(auditLogger, 'workspace-open-path', { ...row, error: opened.error }, 'warn');
      return opened.ok ? { ok: true } : opened;
    });
  });
}
