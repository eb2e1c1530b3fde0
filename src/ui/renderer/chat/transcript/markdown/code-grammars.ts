/*
 * Maps the names that a fence may carry to the highlight.js grammars that colour them, and fetches
 * a grammar only when it is asked for. A name is first turned into a grammar id by grammarIdOf,
 * and that id then goes to loadGrammar. Names without an entry give undefined, which callers take
 * as code to be left plain.
 */
import type { LanguageFn } from 'highlight.js';

// The languages whose code is coloured, each with the names that people write behind a fence or a file ends in.
type Grammar = [names: string, load: () => Promise<{ default: LanguageFn }>];

/**
 * The key is the id, and only the names in the string can be looked up, which is why each key is
 * repeated among its own names. Names are split at single spaces and compared in lower case, so a
 * new one must be written in lower case with exactly one space before it. Each import is a
 * function with a literal path: nothing is fetched while this table is built, and a bundler can
 * still see which module is meant.
 */
const grammars: Record<string, Grammar> = {
  bash: ['bash sh shell zsh console shellsession', () => import('highlight.js/lib/languages/bash')],
  c: ['c h', () => import('highlight.js/lib/languages/c')],
  clojure: ['clojure clj', () => import('highlight.js/lib/languages/clojure')],
  cpp: ['cpp c++ cc cxx hpp hh', () => import('highlight.js/lib/languages/cpp')],
  csharp: ['csharp cs c#', () => import('highlight.js/lib/languages/csharp')],
  css: ['css', () => import('highlight.js/lib/languages/css')],
  dart: ['dart', () => import('highlight.js/lib/languages/dart')],
  diff: ['diff patch', () => import('highlight.js/lib/languages/diff')],
  dockerfile: ['dockerfile docker', () => import('highlight.js/lib/languages/dockerfile')],
  dos: ['dos bat cmd batch', () => import('highlight.js/lib/languages/dos')],
  elixir: ['elixir ex exs', () => import('highlight.js/lib/languages/elixir')],
  go: ['go golang', () => import('highlight.js/lib/languages/go')],
  graphql: ['graphql gql', () => import('highlight.js/lib/languages/graphql')],
  haskell: ['haskell hs', () => import('highlight.js/lib/languages/haskell')],
  ini: ['ini toml properties conf', () => import('highlight.js/lib/languages/ini')],
  java: ['java', () => import('highlight.js/lib/languages/java')],
  javascript: ['javascript js jsx mjs cjs', () => import('highlight.js/lib/languages/javascript')],
  json: ['json jsonc json5 jsonl', () => import('highlight.js/lib/languages/json')],
  julia: ['julia jl', () => import('highlight.js/lib/languages/julia')],
  kotlin: ['kotlin kt kts', () => import('highlight.js/lib/languages/kotlin')],
  latex: ['latex tex', () => import('highlight.js/lib/languages/latex')],
  less: ['less', () => import('highlight.js/lib/languages/less')],
  lua: ['lua', () => import('highlight.js/lib/languages/lua')],
  makefile: ['makefile make mk', () => import('highlight.js/lib/languages/makefile')],
  markdown: ['markdown md', () => import('highlight.js/lib/languages/markdown')],
  matlab: ['matlab', () => import('highlight.js/lib/languages/matlab')],
  nginx: ['nginx', () => import('highlight.js/lib/languages/nginx')],
  objectivec: ['objectivec objc', () => import('highlight.js/lib/languages/objectivec')],
  perl: ['perl pl', () => import('highlight.js/lib/languages/perl')],
  php: ['php', () => import('highlight.js/lib/languages/php')],
  powershell: ['powershell ps1 pwsh', () => import('highlight.js/lib/languages/powershell')],
  protobuf: ['protobuf proto', () => import('highlight.js/lib/languages/protobuf')],
  python: ['python py', () => import('highlight.js/lib/languages/python')],
  r: ['r', () => import('highlight.js/lib/languages/r')],
  ruby: ['ruby rb', () => import('highlight.js/lib/languages/ruby')],
  rust: ['rust rs', () => import('highlight.js/lib/languages/rust')],
  scala: ['scala', () => import('highlight.js/lib/languages/scala')],
  scss: ['scss sass', () => import('highlight.js/lib/languages/scss')],
  sql: ['sql postgres postgresql mysql sqlite', () => import('highlight.js/lib/languages/sql')],
  swift: ['swift', () => import('highlight.js/lib/languages/swift')],
  typescript: ['typescript ts tsx mts cts', () => import('highlight.js/lib/languages/typescript')],
  xml: ['xml html htm svg xhtml vue', () => import('highlight.js/lib/languages/xml')],
  yaml: ['yaml yml', () => import('highlight.js/lib/languages/yaml')],
};

/**
 * Turns the table round: the entry for typescript yields typescript, ts, tsx, mts and cts, each
 * pointing to "typescript". A name listed under two grammars would silently go to the later one.
 */
const idsByName = new Map(
  Object.entries(grammars).flatMap(([id, [names]]) => names.split(' ').map((name) => [name, id] as const)),
);

/**
 * "TS" is lowered to "ts" and gives "typescript". A missing language finds no entry and gives
 * undefined, like an unknown one.
 */
export const grammarIdOf = (language: string | undefined): string | undefined =>
  idsByName.get(language?.toLowerCase() ?? '');

/**
 * The id must be one that grammarIdOf returned: the lookup is not checked, and another id rejects
 * the promise. A failed import rejects it as well.
 */
export const loadGrammar = async (id: string): Promise<LanguageFn> => (await grammars[id]![1]()).default;
