// One locale's texts: a flat map from key to template.
export type MessageCatalogue = Readonly<Record<string, string>>;

export function joinFamilies(families: Readonly<Record<string, MessageCatalogue>>): MessageCatalogue {
  return Object.freeze(Object.assign({}, ...Object.values(families)));
}
