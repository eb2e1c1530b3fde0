/*
 * Draws a link under the result of a tool that named a document without opening it, and passes a
 * click on to the window's document opener. The result text is parsed and checked first; if
 * anything does not fit, nothing is drawn.
 */
import { type MouseEvent, use } from 'react';
import { TOOL_TIMEOUT_POLICY } from '../../../../../shared/tool-timeout-policy.ts';
import { WindowServicesContext } from '../../../shell/window-services.ts';
import { parseRecord } from '../changes/file-edit.ts';

/**
 * Adds the opener to the shared services type. This is types only: the object itself must be
 * provided elsewhere, and a click without one does nothing.
 */
declare module '../../../shell/window-services.ts' {
  interface WindowServices {
    documentOpen: DocumentOpener;
  }
}

/** Hands a document to a visible chat pane, which shows it beside the conversation. */
export interface DocumentOpener {
  /**
   * expiresAt is a point in time in milliseconds, not a duration.
   */
  dispatch: (path: string, sessionId: string, expiresAt: number) => Promise<boolean>;
}

interface DocumentToolLinkProps {
  name: string;
  result: string | undefined;
  sessionId: string | undefined;
  failed: boolean;
}

export function DocumentToolLink({ name, result, sessionId, failed }: DocumentToolLinkProps) {
  const opener = use(WindowServicesContext).documentOpen;
  const link = name === 'open_document' && !failed ? linkedDocument(result) : undefined;
  if (!link || !sessionId) return null;
  const open = (event: MouseEvent) => {
    event.preventDefault(); // the address names the file; this window never goes there
    event.stopPropagation();
    // Left (0) and middle (1) buttons open the document; others stop here, after their default was
    // prevented.
    if (event.button > 1) return;
    opener
      ?.dispatch(link.path, sessionId, Date.now() + TOOL_TIMEOUT_POLICY.documentPanelAckMs)
      .catch((error: unknown) => console.warn('[transcript] a document was not opened:', error));
  };
  return (
    <a
      data-testid="document-tool-link"
      href={link.fileLink}
      draggable={false}
      onClick={open}
      onAuxClick={open}
      className="font-mono text-meta wrap-anywhere text-link-fg underline underline-offset-3"
    >
      {link.path}
    </a>
  );
}

function linkedDocument(result: string | undefined): { path: string; fileLink: string } | undefined {
  const record = parseRecord(result);
  if (record?.ok !== true || record.mode !== 'link' || record.opened !== false) return undefined;
  const { path, fileLink } = record;
  if (typeof path !== 'string' || path === '' || typeof fileLink !== 'string') return undefined;
  // URL.parse gives null for a malformed address instead of throwing, so that case also yields no
  // link.
  return URL.parse(fileLink)?.protocol === 'file:' ? { path, fileLink } : undefined;
}
