/*
 * Builds the menu that a "/" opens at the caret. The token under the caret gives a query and a
 * range; the query filters five kinds of offers into one flat list, and the range is what a chosen
 * item replaces. Items carry their own apply function, so the shared trigger menu needs to know
 * nothing about categories. Tools and skills are loaded separately, by a hook whose result the
 * caller passes in with the other needs.
 */
import { type RefObject, useEffect, useMemo, useState } from 'react';
import type { Translate } from '../../../../i18n/runtime.ts';
import { useI18n } from '../../i18n-provider.tsx';
import type { QorApi } from '../../qor-api.ts';
import { SLASH_COMMANDS, type SlashCategory } from './slash-categories.ts';
import { loadSlashSources, type NamedTool, type SkillOffer } from './slash-sources.ts';
import { matching, type TriggerMenu, type TriggerToken, triggerTokenAt, useTriggerMenu } from './trigger-menu.ts';

export interface CommandAction {
  id: string;
  label: string;
  run: () => void;
}

export interface PluginViewOffer {
  viewKey: string;
  label: string;
}

export interface InlineSlashNeeds {
  text: string;
  caret: number;
  enabled: boolean;
  isComposing: boolean;
  commandActions: readonly CommandAction[];
  plugins: readonly PluginViewOffer[];
  mcpTools: readonly NamedTool[];
  skills: readonly SkillOffer[];
  onSelectPlugin: (viewKey: string) => void;
  /** Puts a text in the place of a range and the caret behind it. */
  onReplace: (start: number, end: number, text: string) => void;
}

export interface InlineSlashItem {
  category: SlashCategory;
  key: string;
  label: string;
  hint?: string;
  /**
   * Takes the range at the moment of choosing instead of keeping the one the item was built with.
   */
  apply: (range: TriggerToken) => void;
}

const MAX_IN_CATEGORY = 20;

function inlineSlashItems({ query, start }: TriggerToken, needs: InlineSlashNeeds, t: Translate) {
  const { onReplace, onSelectPlugin } = needs;
  // The added space ends the word, so the user can write on. A skill "plan" chosen for the range 4
  // to 6 calls onReplace(4, 6, 'plan ').
  const insert = (text: string) => (range: TriggerToken) => onReplace(range.start, range.end, `${text} `);
  const run = (work: () => void) => (range: TriggerToken) => {
    // The typed token is removed before the action runs, so the action finds a draft without it.
    onReplace(range.start, range.end, '');
    work();
  };
  // The limit applies to each category after matching, so a long list of tools cannot push out the
  // skills. Five categories give at most 100 rows.
  const find = <Item>(items: readonly Item[], textsOf: (item: Item) => (string | undefined)[]) =>
    matching(items, query, textsOf).slice(0, MAX_IN_CATEGORY);

  // In "hi /new" the token starts at 3 and "hi" stands before it, so no commands are offered;
  // leading blanks alone do not count. The other four categories are offered anywhere.
  const isFirstWord = needs.text.slice(0, start).trim() === ''; // elsewhere a command is only text
  const commands = isFirstWord ? SLASH_COMMANDS.map(({ command, labelKey }) => ({ command, hint: t(labelKey) })) : [];
  const items: InlineSlashItem[] = [
    ...find(commands, ({ command, hint }) => [command, hint]).map(({ command, hint }) => {
      return { category: 'command' as const, key: `cmd:${command}`, label: command, hint, apply: insert(command) };
    }),
    ...find(needs.commandActions, ({ label }) => [label]).map(({ id, label, run: work }) => {
      return { category: 'shortcut' as const, key: `act:${id}`, label, apply: run(work) };
    }),
    ...find(needs.plugins, ({ label }) => [label]).map(({ viewKey, label }) => {
      return { category: 'plugin' as const, key: `plg:${viewKey}`, label, apply: run(() => onSelectPlugin(viewKey)) };
    }),
    ...find(needs.mcpTools, ({ name }) => [name]).map(({ name, serverId }) => {
      // Two servers may have a tool of the same name, so the server is part of the key.
      const key = `mcp:${serverId}/${name}`;
      return { category: 'mcp' as const, key, label: name, hint: serverId, apply: insert(name) };
    }),
    ...find(needs.skills, ({ name, description }) => [name, description]).map(({ name, description }) => {
      return { category: 'skills' as const, key: `skill:${name}`, label: name, hint: description, apply: insert(name) };
    }),
  ];
  return items;
}

export function useInlineSlash(needs: InlineSlashNeeds): TriggerMenu<InlineSlashItem> {
  const { t } = useI18n();
  const { text, caret, enabled, isComposing } = needs;
  const token = enabled && !isComposing ? triggerTokenAt(text, caret, '/') : undefined;
  const items = token ? inlineSlashItems(token, needs, t) : [];
  return useTriggerMenu(token, items, (item, range) => item.apply(range));
}

/** Tools and skills for the word at the caret, read anew each time that a "/" begins one. */
export function useInlineSources(api: QorApi, isAsked: boolean): { mcpTools: NamedTool[]; skills: SkillOffer[] } {
  const [sources, setSources] = useState<{ mcpTools: NamedTool[]; skills: SkillOffer[] }>();
  useEffect(() => {
    if (!isAsked) return undefined;
    // Belongs to this run of the effect. If the slash goes away or the api changes before the load
    // ends, the late answer is dropped. Sources from an earlier load stay in use until new ones
    // arrive.
    let isCurrent = true;
    void loadSlashSources(api).then(({ mcpTools, skills }) => isCurrent && setSources({ mcpTools, skills }));
    return () => {
      isCurrent = false;
    };
  }, [api, isAsked]);
  // Until the first load ends, the memo returns the same empty lists on every render.
  return useMemo(() => sources ?? { mcpTools: [], skills: [] }, [sources]);
}

export type AnchorRef = RefObject<HTMLElement | null>;
