/*
 * Builds the rows offered after "@" from project files and from what MCP servers declare. The
 * servers' resources and templates are loaded first and kept by the caller, then joined with the
 * file matches on each call of mentionItems. Each row carries a target that holds what is needed
 * to attach it once it is chosen, so nothing has to be looked up again from its label.
 */
import type { QorNamespace } from '../../../../bridge/globals.ts';
import type { McpResource, McpResourceTemplate } from '../../../../contract/types/mcp.ts';
import type { FileMatch } from '../../../../contract/types/workspace.ts';
import type { Translate } from '../../../../i18n/runtime.ts';
import { displaySafeLabel } from '../../../../shared/display-safe-text.ts';
import { orNothing } from './slash-sources.ts';
import { matching } from './trigger-menu.ts';

export interface ResourceTemplateTarget {
  kind: 'template';
  label: string;
  serverId: string;
  uriTemplate: string;
  variables: readonly string[];
}

export type MentionTarget =
  | { kind: 'file'; path: string }
  | { kind: 'resource'; serverId: string; uri: string }
  | ResourceTemplateTarget;

export interface MentionItem {
  key: string;
  label: string;
  hint?: string;
  /**
   * When set, the row is still listed, but this text takes the place of the hint and choosing it
   * does nothing.
   */
  unavailableReason?: string;
  target: MentionTarget;
}

export interface MentionSources {
  resources: { serverId: string; resources: McpResource[] }[];
  templates: { serverId: string; resourceTemplates: McpResourceTemplate[] }[];
}

export const NO_MENTION_SOURCES: MentionSources = { resources: [], templates: [] };
const MAX_ROWS = 20;

type MentionBridge = { mcp?: Partial<QorNamespace['mcp']> };
/**
 * Read on every call. Without a bridge the empty object makes the optional calls below yield
 * undefined instead of throwing.
 */
const bridge = (): MentionBridge => (globalThis as { qor?: MentionBridge }).qor ?? {};

/** What the connected servers declare. One that cannot be asked offers nothing. */
export async function loadMentionSources(): Promise<MentionSources> {
  const { mcp } = bridge();
  // The two lists are guarded separately, so a failure of one becomes an empty list and leaves the
  // other intact.
  const [resources = [], templates = []] = await Promise.all([
    orNothing(mcp?.listResources?.()),
    orNothing(mcp?.listResourceTemplates?.()),
  ]);
  return { resources, templates };
}

export function mentionItems(query: string, sources: MentionSources, files: readonly FileMatch[], t: Translate) {
  // A server writes these names: shown as they are, they could pass for something else.
  const named = ({ name, title }: { name: string; title?: string }) => displaySafeLabel(title ?? name, 96);
  // Without the flag this is undefined, and spreading undefined adds no property to the row.
  const refusal = ({ hostFetchRefused }: { hostFetchRefused?: true }) =>
    hostFetchRefused && { unavailableReason: t('composer.resourceMentionNotFetched') };
  const resources = sources.resources.flatMap(({ serverId, resources: declared }) =>
    declared.map((resource): MentionItem => ({
      key: `resource:${serverId}/${resource.uri}`,
      label: named(resource),
      hint: serverId,
      ...refusal(resource),
      target: { kind: 'resource', serverId, uri: resource.uri },
    })),
  );
  const templates = sources.templates.flatMap(({ serverId, resourceTemplates }) =>
    resourceTemplates.map((template): MentionItem => {
      const { uriTemplate, variables } = template;
      // Made once, because the row and the dialog that asks for the values both show it.
      const label = named(template);
      return {
        key: `template:${serverId}/${uriTemplate}`,
        label,
        hint: serverId,
        ...refusal(template),
        target: { kind: 'template', label, serverId, uriTemplate, variables },
      };
    }),
  );
  // Filtered before the cut, so a late match is not lost to earlier rows that do not match. The
  // label comes first because matching ranks by the first text. An empty query matches everything
  // and keeps the order, resources before templates.
  const found = matching([...resources, ...templates], query, ({ label, hint }) => [label, hint]).slice(0, MAX_ROWS);
  // Files are not compared with the query here: the caller passes those already found. With their
  // own limit of 20, the menu has at most 40 rows.
  const fileItems = files.slice(0, MAX_ROWS).map(({ path, relativePath, root }): MentionItem => {
    // Splits at either kind of slash: C:\work\app gives app. A root that ends in a slash gives an
    // empty name, and the hint is left out.
    const project = root.split(/[/\\]/).at(-1);
    return {
      key: `file:${path}`,
      label: relativePath,
      ...(project && { hint: project }),
      target: { kind: 'file', path },
    };
  });
  return [...fileItems, ...found];
}
