import { isRecord } from './is-record.ts';

/** A view that a plugin adds, as the plugin runtime lists it. */
export interface ListedPluginView {
  readonly pluginId: string;
  readonly extension: { readonly id: string; readonly [field: string]: unknown };
}

export function pluginViewLabel({ extension, pluginId }: ListedPluginView, locale: string): string {
  const { title } = extension;
  const text = isRecord(title) ? (title[locale] ?? title.en) : title;
  return typeof text === 'string' && text ? text : pluginId;
}
