/*
 * Turns what the pane has on offer into the entries of one nested menu. Roles, plugins and prompts
 * call back to the pane when selected, while commands, tools and skills put their name into the
 * draft through one insert callback. Nothing is kept between calls: the menu reflects the content
 * passed in, so a change there needs a new call.
 */
import type { CustomCommand } from '../../../../contract/types/chat.ts';
import type { Translate } from '../../../../i18n/runtime.ts';
import type { DynamicMenuEntry } from '../../hooks/native-menus.ts';
import type { PluginViewOffer } from './inline-slash.ts';
import { SLASH_CATEGORIES, SLASH_COMMANDS, type SlashCategory } from './slash-categories.ts';
import type { McpPromptOffer, PluginPromptOffer, SlashSources } from './slash-sources.ts';

export interface RolePreset {
  id: string;
  name: string;
}

/** What the pane lets the user choose, and what follows. */
export interface ComposerOffers {
  rolePresets: readonly RolePreset[];
  activePresetId: string | undefined;
  onSelectPreset: (id: string) => void;
  plugins: readonly PluginViewOffer[];
  onSelectPlugin: (viewKey: string) => void;
  onRunMcpPrompt: (prompt: McpPromptOffer) => void;
  onRunPluginPrompt: (prompt: PluginPromptOffer) => void;
}

export interface ComposerMenuContent extends ComposerOffers {
  sources: SlashSources;
  customCommands: readonly CustomCommand[];
  onInsertSlashCommand: (text: string) => void;
}

/** One submenu for each kind of thing there is. */
export function composerMenu(content: ComposerMenuContent, t: Translate): { items: DynamicMenuEntry[] }[] {
  const { sources, onInsertSlashCommand: insert } = content;
  // The record type demands a list for each category except shortcuts, so a category added to
  // SlashCategory does not compile until it is handled here. The order of the keys is the order of
  // the submenus.
  const submenus: Record<'persona' | Exclude<SlashCategory, 'shortcut'>, DynamicMenuEntry[]> = {
    persona: content.rolePresets.map(({ id, name }) => ({
      id: `persona:${id}`,
      label: name,
      checked: id === content.activePresetId,
      onSelect: () => content.onSelectPreset(id),
    })),
    command: SLASH_COMMANDS.map(({ command, labelKey }) => ({
      id: `command:${command}`,
      label: `${command} — ${t(labelKey)}`,
      // The trailing space lets the user type an argument straight away.
      onSelect: () => insert(`${command} `),
    })),
    'custom-commands': content.customCommands.map(({ name, argumentHint, description, scope }) => ({
      id: `custom-command:${name}`,
      label: `/${name}${argumentHint ? ` ${argumentHint}` : ''}`,
      sublabel: description || t(`slashPicker.${scope === 'project' ? 'customCommandProject' : 'customCommandUser'}`),
      onSelect: () => insert(`/${name} `),
    })),
    plugin: content.plugins.map(({ viewKey, label }) => ({
      id: `plugin:${viewKey}`,
      label,
      onSelect: () => content.onSelectPlugin(viewKey),
    })),
    // The model knows tools and skills by name. Behind a "/" the host would take them for commands of its own.
    mcp: sources.mcpTools.map(({ name, serverId }) => ({
      id: `mcp:${serverId}:${name}`,
      label: name,
      // The id above includes the server, since two servers may offer tools of the same name.
      onSelect: () => insert(`${name} `),
    })),
    'plugin-prompts': sources.pluginPrompts.map((prompt) => ({
      id: `plugin-prompt:${prompt.id}`,
      label: `${prompt.name} (${prompt.packageName})`,
      ...(prompt.description && { sublabel: prompt.description }),
      // Hands over the whole prompt and inserts nothing itself. Spreading a missing or empty
      // description adds no property, so the entry then has no sublabel at all.
      onSelect: () => content.onRunPluginPrompt(prompt),
    })),
    'mcp-prompts': sources.mcpPrompts.map((prompt) => ({
      id: `mcp-prompt:${prompt.serverId}:${prompt.name}`,
      label: prompt.title ?? prompt.name,
      ...(prompt.description && { sublabel: prompt.description }),
      onSelect: () => content.onRunMcpPrompt(prompt),
    })),
    skills: sources.skills.map(({ name, description }) => ({
      id: `skill:${name}`,
      label: name,
      ...(description && { sublabel: description }),
      onSelect: () => insert(`${name} `),
    })),
  };
  // Kinds with nothing to offer are dropped before they get a label. Object.entries widens the
  // keys to string, hence the cast below; the persona list is no slash category and names its
  // label directly.
  const items = Object.entries(submenus)
    .filter(([, submenu]) => submenu.length > 0)
    .map(([category, submenu]) => ({
      id: `category:${category}`,
      label: t(
        category === 'persona' ? 'slashPicker.catPersona' : SLASH_CATEGORIES[category as SlashCategory].labelKey,
      ),
      submenu,
    }));
  // No group at all is returned when all lists are empty, rather than a group without items.
  return items.length > 0 ? [{ items }] : [];
}
