/**
 * Turns makefile text into a map from each target to its dependencies and recipe commands, and
 * flags text that such a map cannot fully describe. Continued lines are joined first; then `open`
 * holds the rules that the following tab-indented lines belong to.
 */
export interface MakeRule {
  readonly dependencies: string[];
  readonly recipe: string[];
}

export interface Makefile {
  readonly rules: ReadonlyMap<string, MakeRule>;
  /** It holds more than its plain rules say. */
  readonly isPartial: boolean;
}

/** Only plain rules are read. Whatever includes, defines or chooses is noted, and not followed. */
export function parseMakefile(text: string): Makefile {
  const rules = new Map<string, MakeRule>();
  let isPartial = false;
  let open: MakeRule[] = [];
  for (const line of text.replace(/\\\r?\n/g, ' ').split(/\r?\n/)) {
    if (line.startsWith('\t')) {
      const command = line.slice(1).replace(/^[\s@+-]+/, '');
      if (command !== '') for (const rule of open) rule.recipe.push(command);
      continue;
    }
    if (/^\s*(?:-?include|sinclude|define|ifn?eq|ifn?def)\b/.test(line)) {
      isPartial = true;
      continue;
    }
    // The lookahead keeps `X := y` from being taken as a rule for `X`.
    const rule = /^([^\s#:=][^:=#]*)::?(?!=)([^;#]*)(?:;(.*))?/.exec(line);
    if (!rule) continue;
    const [, targets, dependencies, inline] = rule;
    if (/[$%]/.test(targets!)) isPartial = true;
    open = targets!
      .trim()
      .split(/\s+/)
      .map((target) => {
        // A target named twice gathers both: `a: b` and `a: c` give `a` the dependencies b and c.
        const known = rules.get(target) ?? { dependencies: [], recipe: [] };
        rules.set(target, known);
        known.dependencies.push(...dependencies!.split(/\s+/).filter((name) => name !== '' && name !== '|'));
        if (inline?.trim()) known.recipe.push(inline.trim());
        return known;
      });
  }
  return { rules, isPartial };
}
