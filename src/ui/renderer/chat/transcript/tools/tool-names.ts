/*
 * Turns the name and input of a tool call into what its row shows: a readable title, an icon, the
 * target that sets the call apart and the file it can open. Inputs arrive as `unknown`, so their
 * text fields are read through `textIn`, which gives an empty string for anything that is not
 * text; callers treat empty as absent.
 */
import type { Translate } from '../../../../../i18n/runtime.ts';
import { isRecord } from '../../../../../shared/is-record.ts';
import { lastChars, readBoundedTextWindow } from '../../../../../shared/text-window.ts';
import type { IconName } from '../../../kit/icon.tsx';

const textIn = (input: unknown, key: string): string => {
  const value = isRecord(input) ? input[key] : undefined;
  return typeof value === 'string' ? value.trim() : '';
};

/** What a tool is called on screen. Tools of plugins and servers keep the name that they came with. */
export function toolDisplayName(name: string, input: unknown, t: Translate): string {
  const skill = textIn(input, 'skillName');
  const path = textIn(input, 'resourcePath');
  if (name === 'skill_load' && skill) return t('toolDisplay.skillLoadNamed', { name: skill });
  if (name === 'skill_read' && skill && path) return t('toolDisplay.skillReadNamed', { name: skill, path });
  if (name === 'routine_schedule') return routineScheduleName(input, t);
  return defaultName(name, t);
}

function defaultName(name: string, t: Translate): string {
  // An unknown key comes back from `t` unchanged, which is how a tool without a translation is
  // told apart: `mail_search` keeps its own name.
  const key = `toolDisplay.name.${name}`;
  const text = t(key);
  return text === key ? name : text;
}

function routineScheduleName(input: unknown, t: Translate): string {
  const connected = (label: string) => t('toolDisplay.routineScheduleConnected', { label });
  switch (textIn(input, 'action')) {
    case 'update':
      return connected(t('toolDisplay.routineScheduleUpdate'));
    case 'remove':
      return connected(t('toolDisplay.routineScheduleRemove'));
  }
  // Updating and removing count as tied to the chat without being asked; other actions do so when
  // `connectToThisChat` is exactly `true`.
  const label = defaultName('routine_schedule', t);
  return isRecord(input) && input.connectToThisChat === true ? connected(label) : label;
}

/**
 * The first match wins. Patterns that end in `$` want the whole name, the rest a prefix, so
 * `terminal_` covers a family of tools.
 */
const icons: [names: RegExp, icon: IconName][] = [
  [/^(?:edit_file|multi_edit|write_file|apply_patch)$/, 'edit'],
  [/^delete_file$/, 'delete'],
  [/^(?:read_file|move_file|copy_path|extract_archive)$/, 'file'],
  [/^(?:read_document|open_document)$/, 'document'],
  [/^list_files$/, 'folder'],
  [/^(?:glob_files|grep_files|tool_search)$/, 'search'],
  [/^view_image$/, 'image'],
  [/^(?:bash|powershell|terminal_)/, 'terminal'],
  [/^(?:web_|browser_)/, 'globe'],
  [/^agent_/, 'agent'],
  [/^skill_/, 'sparkles'],
  [/^session_/, 'tasks'],
  [/^routine_/, 'clock'],
  [/^ask_user_question$/, 'help'],
  [/^render_html$/, 'code'],
];

export function toolIcon({ name, pluginId }: { name: string; pluginId?: string | undefined }): IconName {
  return icons.find(([names]) => names.test(name))?.[1] ?? (pluginId ? 'plugin' : 'tool');
}

/**
 * Order is priority: an input with both `path` and `pattern` is named by its path. A blank field
 * counts as missing.
 */
const targetFields = ['path', 'command', 'sourcePath', 'archivePath', 'pattern', 'query', 'url', 'title', 'name'];

/** The one thing in a call's input that tells it from the next call. */
export function toolTarget(input: unknown): string {
  const field = targetFields.find((key) => textIn(input, key));
  return field ? textIn(input, field).split('\n', 1)[0]! : '';
}

const fileTools = /^(?:read_file|write_file|edit_file|multi_edit|view_image|read_document|open_document)$/;

/** The file that a call was about, when it can be shown. */
export const toolFile = (name: string, input: unknown): string | undefined =>
  (fileTools.test(name) && textIn(input, 'path')) || undefined;

const MAX_TARGET_CHARS = 72;

/** Both ends of a path or a command tell more than its middle. */
export function cutMiddle(text: string, max = MAX_TARGET_CHARS): string {
  if (text.length <= max) return text;
  // A third goes to the start and the rest to the end, less one for the ellipsis: at 72 that is 24
  // + 1 + 47.
  const head = Math.floor(max / 3);
  return `${readBoundedTextWindow(text, 0, head).text}…${lastChars(text, max - head - 1)}`;
}
