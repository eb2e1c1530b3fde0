import { closeSync, fstatSync, readdirSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { definedFields } from '../../../shared/defined-fields.ts';
import { stripLeadingSlash } from '../../../shared/fence-text.ts';
import { isPathWithin } from '../../../shared/path-within.ts';
import { openWithoutFollowing } from '../../home/pinned-folder.ts';
import { qorHome } from '../../home/qor-home.ts';
import { createLogger } from '../../logging/logger.ts';
import { readExactly } from '../../secrets/stable-read.ts';
import { loadFrontMatterReader } from '../prompt/front-matter.ts';
import { isSlashCommand } from './handle-slash-command.ts';

// Prompts that people keep as commands: a text file each, in the home for themselves and in a project for all who work
// on it. What the user types behind the command takes the place of its argument mark.
export interface CustomCommand {
  name: string;
  argumentHint?: string;
  description?: string;
  scope: 'user' | 'project';
}

interface CommandFolders {
  projectRoot?: string;
  home?: string;
}

const log = createLogger('custom-commands');

const FILE_NAME = /^([a-z][\w-]{0,63})\.md$/i;
const MAX_BYTES = 64 * 1024;
const MAX_COMMANDS = 200;
const ARGUMENTS = '{args}';

export async function listCustomCommands(folders: CommandFolders = {}): Promise<CustomCommand[]> {
  const commands = [...(await readCommands(folders)).values()];
  return commands.map(({ body: _body, ...command }) => command).toSorted((a, b) => (a.name < b.name ? -1 : 1));
}

/** The prompt behind a typed command, or nothing when the text is no command of this kind. */
export async function expandCustomCommand(input: string, folders: CommandFolders = {}): Promise<string | undefined> {
  const [, name, args = ''] = /^\s*\/([a-z][\w-]*)(?:\s+([\s\S]*))?$/i.exec(input) ?? [];
  if (name === undefined || isSlashCommand(name)) return undefined;
  const body = (await readCommands(folders)).get(name)?.body;
  if (body === undefined) return undefined;
  const prompt = body.includes(ARGUMENTS) ? body.replaceAll(ARGUMENTS, () => args) : `${body}\n\n${args}`;
  return stripLeadingSlash(prompt.trim()); // whoever wrote the file cannot give the user's commands
}

/** The user's own come first, and nobody replaces a command of the host. */
async function readCommands({ projectRoot, home = qorHome() }: CommandFolders) {
  const commands = new Map<string, CustomCommand & { body: string }>();
  const files = [
    ...commandFiles('user', home, join(home, 'commands')),
    ...(projectRoot ? commandFiles('project', projectRoot, join(projectRoot, '.qor', 'commands')) : []),
  ];
  if (files.length === 0) return commands;
  const parse = await loadFrontMatterReader();
  for (const { name, text, scope } of files) {
    if (commands.has(name) || isSlashCommand(name)) continue;
    try {
      const { fields, body } = parse(text);
      const { description, argumentHint } = fields;
      const texts = definedFields({ argumentHint: lineOf(argumentHint), description: lineOf(description) });
      commands.set(name, { name, ...texts, scope, body });
    } catch (error) {
      log.warn('the command %s is not readable: %s', name, error);
    }
  }
  return commands;
}

const lineOf = (value: unknown) =>
  typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() || undefined : undefined;

type CommandFile = Pick<CustomCommand, 'name' | 'scope'> & { text: string };

/** A project's files belong to whoever wrote it: they may be pipes, enormous, or lead out of it. */
function commandFiles(scope: CustomCommand['scope'], root: string, folder: string): CommandFile[] {
  try {
    const place = realpathSync(folder);
    if (!isPathWithin(realpathSync(root), place)) return [];
    const files = readdirSync(place)
      .toSorted()
      .filter((file) => FILE_NAME.test(file));
    return files.slice(0, MAX_COMMANDS).flatMap((file) => {
      const text = readSmallFile(join(place, file));
      return text === undefined ? [] : [{ name: FILE_NAME.exec(file)![1]!, scope, text }];
    });
  } catch {
    return []; // most people have none
  }
}

function readSmallFile(path: string): string | undefined {
  try {
    const descriptor = openWithoutFollowing(path);
    try {
      const status = fstatSync(descriptor);
      return status.isFile() && status.size <= MAX_BYTES ? readExactly(descriptor, status.size)?.toString() : undefined;
    } finally {
      closeSync(descriptor);
    }
  } catch {
    return undefined;
  }
}
