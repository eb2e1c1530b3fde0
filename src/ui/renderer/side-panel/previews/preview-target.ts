/*
 * Defines what the side panel can preview, as a union told apart by kind, with the small decisions
 * that depend on that kind. Requests from the transcript's pane enter through targetOfPane. The
 * panel and its viewers then ask here for the icon, the value to copy and whether the viewer needs
 * the full height.
 */
import type { PreviewTarget as FileTargetOfPane } from '../../chat/transcript/changes/turn-changes.ts';
import type { FileEdit } from '../../chat/transcript/changes/file-edit.ts';
import { fileKindOf, FILE_KINDS } from '../../folder-view/file-kinds.ts';
import type { IconName } from '../../kit/icon.tsx';

interface Named {
  /** Unique in its conversation. */
  id: string;
  title: string;
  subtitle?: string;
  /** The tool or the place that it came from. */
  sourceLabel: string;
  toolName?: string;
  /** The larger, the newer. */
  createdOrder: number;
  status?: string;
}

export type FileTarget = Named & {
  kind: 'file';
  path: string;
  workspaceRoot?: string;
  canOpenExternal?: boolean;
  startLine?: number;
  endLine?: number;
  inlineText?: string;
};
/**
 * The origin is shown beside the URL in the target list, except for 'address'.
 */
export type UrlTarget = Named & { kind: 'url'; url: string; origin: 'address' | 'argument' | 'result' };
export type HtmlTarget = Named & { kind: 'html'; payload: { html: string; title?: string } };

/** Something of a conversation that can be looked at more closely. */
export type PreviewTarget =
  | (Named & { kind: 'tool-result'; raw: string; isStub: boolean; toolUseId: string })
  | (Named & { kind: 'json'; raw: string; value: unknown })
  | (Named & { kind: 'paste'; text: string })
  | FileTarget
  | (Named & { kind: 'image'; path: string; dataUrl: string })
  | (Named & { kind: 'diff'; path: string; diff: FileEdit })
  | UrlTarget
  | (Named & { kind: 'plugin'; serverId: string; resourceUri: string; slot?: string; payload: unknown })
  | HtmlTarget;

/** What the pane asked to be shown, in the terms of the panel. */
export function targetOfPane(target: FileTargetOfPane, workspaceRoot: string | undefined): PreviewTarget {
  const { kind, diff, path, ...named } = target;
  // A diff without its data can only be shown as a file. An empty or missing workspaceRoot is left
  // off the object, not set to undefined.
  if (kind !== 'diff' || !diff) return { ...named, kind: 'file', path, ...(workspaceRoot && { workspaceRoot }) };
  // The given diff is spread last, so a path or tool of its own replaces the two defaults before
  // it.
  return { ...named, kind: 'diff', path, diff: { path, tool: 'edit_file', ...diff } };
}

/**
 * Gives the text that the copy button takes. Files, images and diffs yield their path and not
 * their content, while an HTML target yields its whole source.
 */
export function copyValueOf(target: PreviewTarget): string {
  switch (target.kind) {
    case 'tool-result':
    case 'json':
      return target.raw;
    case 'paste':
      return target.text;
    case 'file':
    case 'image':
    case 'diff':
      return target.path;
    case 'url':
      return target.url;
    case 'plugin':
      return target.resourceUri;
    case 'html':
      return target.payload.html;
  }
}

/**
 * The record is typed by kind, so a new kind does not compile until it has an icon.
 */
const ICONS: Readonly<Record<PreviewTarget['kind'], IconName>> = {
  'tool-result': 'tool',
  json: 'code',
  paste: 'document',
  file: 'file',
  image: 'image',
  diff: 'diff',
  url: 'globe',
  plugin: 'plugin',
  html: 'code',
};

export const previewTargetIcon = (kind: PreviewTarget['kind']): IconName => ICONS[kind];
/**
 * Goes by the name alone, which lets a list show a fitting icon without reading the file.
 */
export const fileIconForName = (name: string): IconName => FILE_KINDS[fileKindOf(name)].icon;

/**
 * Kinds not listed here keep their natural height in the lower half of the split.
 */
const TALL: ReadonlySet<PreviewTarget['kind']> = new Set(['url', 'html', 'file', 'plugin']);

/** Its viewer takes the whole height, and scrolls by itself. */
export const fillsHeight = ({ kind }: PreviewTarget): boolean => TALL.has(kind);
