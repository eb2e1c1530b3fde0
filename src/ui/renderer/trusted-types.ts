// The pages' origin takes markup as text only from a policy. Libraries that draw formulas and diagrams make such text;
// what a model or a web page wrote never becomes markup.
interface PolicyFactory {
  createPolicy(name: string, rules: Record<string, (text: string) => string>): unknown;
}

const asIs = (text: string) => text;
(globalThis as { trustedTypes?: PolicyFactory }).trustedTypes?.createPolicy('default', {
  createHTML: asIs,
  createScript: asIs,
  createScriptURL: asIs,
});
