/*
 * Fixed tables behind the slash menu: the categories with their label and icon, and the built-in
 * commands with their labels. Both hold translation keys instead of finished texts, so whoever
 * shows them has to translate first.
 */
import type { IconName } from '../../kit/icon.tsx';

// What a composer offers after "/" and in its menu, in the order of both.
export type SlashCategory =
  | 'command'
  | 'custom-commands'
  | 'shortcut'
  | 'plugin'
  | 'mcp'
  | 'mcp-prompts'
  | 'plugin-prompts'
  | 'skills';

/**
 * The Record type demands an entry for each member of SlashCategory, so a category added to the
 * union does not compile until it has a label and an icon here. The label key is a plain string,
 * which the compiler does not compare with the translations. Two categories may share an icon, as
 * both kinds of prompts do.
 */
export const SLASH_CATEGORIES: Readonly<Record<SlashCategory, { labelKey: string; icon: IconName }>> = {
  command: { labelKey: 'slashPicker.catCommand', icon: 'terminal' },
  'custom-commands': { labelKey: 'slashPicker.catCustomCommands', icon: 'terminal' },
  shortcut: { labelKey: 'slashPicker.catShortcut', icon: 'zap' },
  plugin: { labelKey: 'slashPicker.catPlugin', icon: 'plugin' },
  mcp: { labelKey: 'slashPicker.catMcp', icon: 'tool' },
  'mcp-prompts': { labelKey: 'slashPicker.catMcpPrompts', icon: 'message' },
  'plugin-prompts': { labelKey: 'slashPicker.catPluginPrompts', icon: 'message' },
  skills: { labelKey: 'slashPicker.catSkills', icon: 'sparkles' },
};

/** What the host answers itself, without the model. */
export const SLASH_COMMANDS = [
  { command: '/new', labelKey: 'slashPicker.commandNew' },
  { command: '/compact', labelKey: 'slashPicker.commandCompact' },
  { command: '/model', labelKey: 'slashPicker.commandModel' },
  { command: '/goal', labelKey: 'slashPicker.commandGoal' },
  { command: '/remember', labelKey: 'slashPicker.commandRemember' },
  { command: '/memory', labelKey: 'slashPicker.commandMemory' },
  { command: '/sessions', labelKey: 'slashPicker.commandSessions' },
  { command: '/load', labelKey: 'slashPicker.commandLoad' },
  { command: '/permission', labelKey: 'slashPicker.commandPermission' },
  { command: '/tools', labelKey: 'slashPicker.commandTools' },
  { command: '/vendor', labelKey: 'slashPicker.commandVendor' },
  { command: '/help', labelKey: 'slashPicker.commandHelp' },
] as const;
