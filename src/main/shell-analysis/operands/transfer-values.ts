// Values of curl with a syntax of their own, in which files can be named.
import { ShellAnalysisError } from '../shell-analysis-error.ts';

export function refuse(what: string): never {
  throw new ShellAnalysisError(`unsupported ${what}`);
}

const LINE_OR_NUL = /[\0\r\n]/;

/**
 * A lone `-` stands for a standard stream, so it names no file and gives an empty list. An empty
 * name, or one with a NUL or a line break, throws. Names of files to be written pass through here
 * too.
 */
export const readableFile = (value: string, what: string): string[] => {
  if (value === '' || LINE_OR_NUL.test(value)) refuse(`${what} file name`);
  return value === '-' ? [] : [value];
};

/** Cuts at a sign that stands outside double quotes. */
function splitOutsideQuotes(text: string, separator: string): string[] {
  const pieces = [''];
  let isQuoted = false;
  for (let i = 0; i < text.length; i++) {
    const character = text[i]!;
    // Inside quotes a backslash takes the next character with it, so `\"` does not end the quoted
    // part. Quotes and backslashes stay in the pieces for `unquote`: `a,"b,c"` cut at the comma
    // gives `a` and `"b,c"`.
    if (character === '\\' && isQuoted) pieces[pieces.length - 1] += character + (text[++i] ?? '');
    else if (character === separator && !isQuoted) pieces.push('');
    else {
      if (character === '"') isQuoted = !isQuoted;
      pieces[pieces.length - 1] += character;
    }
  }
  return pieces;
}

const unquote = (name: string): string => {
  // Only a name that is quoted as a whole is changed: `"a\"b"` becomes `a"b`, while `a"b"` comes
  // back as it is written.
  const quoted = /^"((?:[^"\\]|\\[^])*)"$/.exec(name.trim())?.[1];
  return quoted === undefined ? name : quoted.replace(/\\([^])/g, '$1');
};

function formPaths(value: string): string[] {
  const equals = value.indexOf('=');
  if (equals < 0) refuse('curl form value');
  const [content = '', ...properties] = splitOutsideQuotes(value.slice(equals + 1), ';');
  if (/^[()]/.test(content)) refuse('curl form nesting');
  const namesFiles = /^[<@]/.test(content);
  const files = !namesFiles
    ? []
    : content.startsWith('@')
      ? splitOutsideQuotes(content.slice(1), ',')
      : [content.slice(1)];
  const paths = files.flatMap((file) => readableFile(unquote(file), 'curl form'));
  for (const property of properties) {
    const [, name, text = ''] = /^(type|filename|headers|encoder)=([^]*)$/.exec(property.trim()) ?? [];
    if (!name || (namesFiles && splitOutsideQuotes(property, ',').length > 1)) refuse('curl form property');
    if (name === 'headers' && text.startsWith('@')) paths.push(...readableFile(unquote(text.slice(1)), 'curl form'));
  }
  return paths;
}

/** The certificate ends at the first ":" that is neither escaped nor behind a drive letter; a password follows. */
function certificatePath(value: string): string {
  let name = '';
  for (let i = 0; i < value.length; i++) {
    const character = value[i]!;
    // A backslash is dropped only before `:`, `"` or another backslash: `a\:b:pw` gives `a:b`, and
    // `C:\x.pem:pw` gives `C:\x.pem`. The space stands in for a character past the end, so a last
    // backslash is kept.
    if (character === '\\' && ':"\\'.includes(value[i + 1] ?? ' ')) name += value[++i];
    else if (character === ':' && !(i === 1 && /^[A-Za-z]:[/\\]/.test(value))) break;
    else name += character;
  }
  return name;
}

/** Files that a write-out format writes. */
export function curlWriteOutTargets(format: string): string[] {
  const targets: string[] = [];
  for (let i = format.indexOf('%'); i >= 0; i = format.indexOf('%', i)) {
    if (format[i + 1] === '%') {
      i += 2;
      continue;
    }
    const isOutput = format.startsWith('output', i + 1);
    if (!isOutput && format[i + 1] !== '{') {
      i++;
      continue;
    }
    // The brace stands 7 characters on in `%output{...}` and 1 on in `%{...}`. For
    // `%output{>>log}` the match is `{>>log}`, the target is `log`, and the scan goes on at 14.
    const variable = /^\{([^{}]+)\}/.exec(format.slice(i + (isOutput ? 7 : 1)));
    if (!variable) refuse('curl write-out format');
    if (isOutput) targets.push(...readableFile(variable[1]!.replace(/^>>/, ''), 'curl write-out'));
    i += (isOutput ? 7 : 1) + variable[0].length;
  }
  return targets;
}

/** The files that the value of an option names. `urlPaths` reads an address. */
export function transferStructuredValuePaths(
  program: 'curl' | 'wget',
  option: string,
  value: string,
  urlPaths: (url: string) => string[] = () => [],
): string[] {
  if (LINE_OR_NUL.test(value)) refuse(`${program} option value`);
  const fileBehind = (sign: string) => readableFile(value.slice(value.indexOf(sign) + 1), program);
  switch (option) {
    case '--pinnedpubkey':
    case '--proxy-pinnedpubkey':
      return value.startsWith('sha256//') ? [] : readableFile(value, program);
    case '--url':
      return value.startsWith('@') ? fileBehind('@') : urlPaths(value);
    case '-w':
    case '--write-out':
      return curlWriteOutTargets(value);
    case '-F':
    case '--form':
      return formPaths(value);
    case '-b':
    case '--cookie':
      return value === '' || value.includes('=') ? [] : readableFile(value, program);
    case '-E':
    case '--cert':
    case '--proxy-cert':
      return readableFile(certificatePath(value), program);
    case '-z':
    case '--time-cond':
      return readableFile(value.replace(/^-/, ''), program);
    case '--data-urlencode':
    case '--url-query':
      // `@` marks a file only when no `=` stands before it: `name@f` reads `f`, and `a=b@c` is
      // plain data.
      return (option === '--url-query' && value.startsWith('+')) || !/^[^=]*@/.test(value) ? [] : fileBehind('@');
    case '-d':
    case '--data':
    case '--data-ascii':
    case '--data-binary':
    case '--json':
    case '-H':
    case '--header':
    case '--proxy-header':
      return value.startsWith('@') ? fileBehind('@') : [];
    default:
      // An option that the table calls structured needs a case above; without one the command is
      // refused.
      return refuse(`${program} option ${option}`);
  }
}
