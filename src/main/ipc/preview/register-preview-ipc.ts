/*
 * Answers the requests of the preview channels. A file read takes the project roots afresh from
 * the workspace list and leaves it to readFilePreview whether the path lies within them. The two
 * observation channels pass on the id of the asking contents along with the request, and the
 * remaining channels give a fixed failure.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { IpcFailure } from '../../../contract/ipc-result.ts';
import type { BrowserObservation } from '../../browser/observation/browser-observation.ts';
import { SettingsUnreadableError } from '../../settings/settings-file.ts';
import type { WorkspaceRoots } from '../../workspace/workspace-roots.ts';
import type { Ipc } from '../handle.ts';
import { readFilePreview } from './read-file-preview.ts';

export interface PreviewNeeds extends Pick<Ipc, 'handle'> {
  readonly workspaceRoots: Pick<WorkspaceRoots, 'list'>;
  readonly browserObservation?: Pick<BrowserObservation, 'acknowledge' | 'requestPreview'>;
}

const { readFile, readDocument, documentOpenAck, observationAck, observationPreview } = CHANNELS.preview;
const refusal = { ok: false, error: 'unauthorized' } as const;
const fail = (error: string): IpcFailure => ({ ok: false, error });

/**
 * What windows show of files and of the agent's work in the browser. Nothing reads documents yet or follows their changes,
 * and whoever asks hears that.
 */
export function registerPreviewIpc({ handle, workspaceRoots, browserObservation }: PreviewNeeds): void {
  handle(readFile, { refusal }, async (_sender, path) => {
    try {
      // The await keeps a rejection inside this try. The roots are listed inside it as well, so
      // unreadable settings become an answer with their code while other errors go on to the
      // caller.
      return await readFilePreview(
        path,
        workspaceRoots.list().map(({ projectRoot }) => projectRoot),
      );
    } catch (error) {
      if (error instanceof SettingsUnreadableError) return fail(error.code);
      throw error;
    }
  });
  handle(readDocument, { refusal }, () => fail('document-reader-unavailable'));
  // Given when there is no browser observation and also when its method returns null or undefined.
  // A promise is passed on as it is, whatever it resolves to.
  const unobserved = fail('observation-unavailable');
  handle(
    observationAck,
    { refusal },
    ({ contents }, request) => browserObservation?.acknowledge(contents.id, request) ?? unobserved,
  );
  handle(
    observationPreview,
    { refusal },
    ({ contents }, request) => browserObservation?.requestPreview(contents.id, request) ?? unobserved,
  );
  handle(documentOpenAck, { refusal }, () => fail('stale-request')); // no request was sent
}
