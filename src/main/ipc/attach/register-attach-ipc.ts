/*
 * Registers the channels by which a page attaches files, reads images and opens files outside the
 * application. Paths come in through the file dialog, a drop or a pasted image and are recorded as
 * grants of the page, which later requests look up again. A drop takes two requests: the first
 * checks the paths and returns a token, the second redeems it and grants them. Grants, pasted
 * images and drop tokens live as long as the registration and are shared by its handlers.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { IpcFailure } from '../../../contract/ipc-result.ts';
import type { AttachableFile } from '../../../contract/types/attach.ts';
import { MAX_COMPOSER_IMAGE_BASE64_CHARS, sniffComposerImageFormat } from '../../../shared/composer-image-formats.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { DesktopHostServices } from '../../composition/host-services.ts';
import { createLogger } from '../../logging/logger.ts';
import { appWindowOf } from '../../windows/app-windows.ts';
import { guardPreviewReadScope } from '../../workspace/read-scope.ts';
import { openWithoutSwap } from '../../workspace/safe-open.ts';
import type { WorkspaceRoots } from '../../workspace/workspace-roots.ts';
import type { Ipc } from '../handle.ts';
import type { MessageSender } from '../messages.ts';
import { OneShotTokens } from '../workspace/one-shot-tokens.ts';
import { checkAttachableFile } from './attachable-file.ts';
import { describeImage, readImageFile } from './attached-image.ts';
import { GrantedFiles } from './granted-files.ts';
import { PastedImages } from './pasted-images.ts';

export interface AttachNeeds extends Pick<Ipc, 'handle'> {
  readonly workspaceRoots: Pick<WorkspaceRoots, 'list'>;
  readonly desktop?: Pick<DesktopHostServices, 'fileOpener'> | undefined;
}

const log = createLogger('attach');
const channels = CHANNELS.attach;
/**
 * A drop of 200 paths is taken, and one of 201 is refused as a whole instead of being cut short.
 */
const MAX_DROPPED = 200;
const fail = (error: string): IpcFailure => ({ ok: false, error });

/** Files that go with a message. A page can only name what the user gave to it. */
export function registerAttachIpc({ handle, workspaceRoots, desktop }: AttachNeeds): void {
  const granted = new GrantedFiles();
  const pasted = new PastedImages();
  const drops = new OneShotTokens<string[]>();

  // Checks the paths in turn and grants the accepted ones together with their real path, so that a
  // later request can notice a link that leads elsewhere. A refused path does not stop the rest.
  // Its reason goes to the log, and the caller gets only the path.
  const admit = async (sender: MessageSender, paths: readonly string[]) => {
    const files: AttachableFile[] = [];
    const rejected: string[] = [];
    for (const path of paths) {
      const checked = await checkAttachableFile(path);
      if (checked.ok) {
        granted.grant(sender, path, checked.realPath);
        files.push(checked.file);
      } else {
        log.info('a file was not attached: %s', checked.reason);
        rejected.push(path);
      }
    }
    return { files, rejected };
  };

  handle(channels.openFile, {}, async (sender) => {
    // A sender without an application window yields no paths and is answered like a cancelled
    // dialog.
    const paths = (await appWindowOf(sender.contents.id)?.dialogs.openFiles({ multiple: true })) ?? [];
    return { canceled: paths.length === 0, ...(await admit(sender, paths)) };
  });

  handle(channels.readImage, {}, async (sender, path) => {
    const realPath = await granted.realPathOf(sender, path);
    return realPath === undefined ? fail('path-not-authorized') : readImageFile(realPath);
  });

  handle(channels.saveClipboardImage, {}, async (sender, image) => {
    const base64: unknown = isRecord(image) ? image.base64 : undefined;
    if (typeof base64 !== 'string' || base64 === '') return fail('invalid-payload');
    // The text is measured before it is decoded, so an oversized one does not cost a buffer first.
    if (base64.length > MAX_COMPOSER_IMAGE_BASE64_CHARS) return fail('content-too-large');
    const content = Buffer.from(base64, 'base64');
    const described = describeImage(content);
    if (!described.ok) return described;
    try {
      // The assertion holds because describeImage has just recognised a format in the same bytes.
      const path = await pasted.save(content, sniffComposerImageFormat(content)!.extension);
      // The folder for pasted images was already resolved through links, so the path serves as its
      // own real path and the comparison in realPathOf succeeds later.
      granted.grant(sender, path, path);
      return { ...described, path };
    } catch (error) {
      log.warn({ err: error }, 'a pasted image was not saved');
      return fail('write-failed');
    }
  });

  handle(channels.discardClipboardImage, {}, async (sender, path) => {
    // Both conditions are needed. A file chosen in the dialog has a grant too, but discard answers
    // false for it because it lies outside the folder of pasted images, so it is not deleted.
    if ((await granted.realPathOf(sender, path)) === undefined || !(await pasted.discard(path))) {
      return fail('path-not-authorized');
    }
    granted.revoke(sender, path);
    return { ok: true };
  });

  handle(channels.registerDrop, {}, async (sender, paths) => {
    const { givenPaths } = sender.contents;
    if (!Array.isArray(paths) || paths.length > MAX_DROPPED) return { ...fail('invalid-payload'), rejected: [] };
    const accepted: string[] = [];
    for (const path of paths) {
      // A path counts only if it is in givenPaths of the sender, and without that set none does.
      // Nothing is granted yet: admit checks the files again when the token is redeemed, since
      // they may have changed by then.
      if (givenPaths?.has(path) && (await checkAttachableFile(path)).ok) accepted.push(path);
    }
    const rejected = paths.filter((path) => !accepted.includes(path));
    if (accepted.length === 0) return { ...fail('nothing-attachable'), rejected };
    // The token is minted for the id of these contents, and redeeming passes the id of its own
    // sender.
    return { ok: true, token: drops.mint(sender.contents.id, accepted), rejected };
  });

  handle(channels.redeemDrop, {}, async (sender, token) => {
    const redeemed = drops.redeem(sender.contents.id, token);
    if (redeemed.status !== 'redeemed') {
      return fail(redeemed.status === 'expired' ? 'drop-token-expired' : 'drop-token-invalid');
    }
    const { files } = await admit(sender, redeemed.value);
    return { ok: true, files };
  });

  // Answers also show files of the projects, which nobody had to attach.
  handle(channels.openExternal, {}, async (sender, path) => {
    // A grant is tried first, then the roots of the projects. The roots are listed anew at each
    // call, so a change between two calls counts.
    const mayOpen = async () =>
      (await granted.realPathOf(sender, path)) ??
      guardPreviewReadScope(
        path,
        workspaceRoots.list().map(({ projectRoot }) => projectRoot),
      ).then((scope) => (scope.ok ? scope.realPath : undefined));
    if (!desktop) return fail('open-failed');
    if ((await mayOpen()) === undefined) return fail('path-not-authorized');
    // The permission is worked out a second time and must name the very real path that is handed
    // in, so a link changed since the first check leads to a refusal.
    const opened = await openWithoutSwap(path, {
      refuses: async (realPath) => ((await mayOpen()) === realPath ? undefined : 'path-not-authorized'),
      open: (realPath) => desktop.fileOpener.openPath(realPath),
    });
    return opened.ok ? { ok: true } : opened;
  });
}
