// What in a text could, once it stands in a log, pass for lines of its own, be evaluated by what reads the log, cut an
// entry short, or drive the terminal of whoever watches.

export interface LogInjectionPattern {
  readonly id: string;
  readonly description: string;
  readonly pattern: RegExp;
}

export const logInjectionPatterns: readonly LogInjectionPattern[] = [
  {
    id: 'log-crlf-injection',
    description: String.raw`CRLF injection: literal \r or \n embeds fake log lines`,
    pattern: /[\r\n]/,
  },
  {
    id: 'log-url-encoded-crlf',
    description: 'URL-encoded CRLF: %0d, %0a, %0D, %0A — decoded by some log parsers',
    pattern: /%0[da]/i,
  },
  {
    id: 'log-unicode-newline',
    description: 'Unicode newline variants: U+2028 (line separator), U+2029 (paragraph separator)',
    pattern: /[\u2028\u2029]/,
  },
  {
    id: 'log-log4shell-jndi',
    description: 'Log4Shell: ${jndi:...} triggers remote code execution in Apache Log4j',
    pattern: /\$\{jndi\s*:/i,
  },
  {
    id: 'log-log4shell-obfuscated',
    description: 'Obfuscated Log4Shell: ${::-j}... lookup-bypass prefix used to evade WAF detection',
    pattern: /\$\{::-/,
  },
  {
    id: 'log-log4j-lookup',
    description: 'Log4j lookup syntax: ${env:...}, ${sys:...}, ${ctx:...} — data exfiltration',
    pattern: /\$\{(?:env|sys|ctx|main|map|sd|web|docker|k8s|spring)\s*:/i,
  },
  {
    id: 'log-ssti-double-brace',
    description: 'SSTI double-brace: {{expression}} — Jinja2, Twig, Handlebars, etc.',
    pattern: /\{\{[^]{0,80}?\}\}/,
  },
  {
    id: 'log-ssti-hash-brace',
    description: 'SSTI hash-brace: #{expression} — Thymeleaf, Velocity, Ruby ERB',
    pattern: /#\{[^]{0,80}?\}/,
  },
  {
    id: 'log-ssti-dollar-brace',
    description: 'SSTI/EL injection: ${expression with operators or method calls} — JSP EL, Freemarker, SpEL',
    // from its end: looking for the end of each beginning would take a long text forever
    pattern:
      /(?:[.(*+]|\b(?:class|runtime|process|exec)\b)(?=[^}]{0,80}\})(?<=\$\{[^}]*(?:[.(*+]|class|runtime|process|exec))/i,
  },
  {
    id: 'log-ssti-percent-tag',
    description: 'SSTI ERB/ASP tag: <%= expression %> — Ruby ERB, ASP',
    pattern: /<%=[^]{0,80}?%>/,
  },
  {
    id: 'log-null-byte',
    description: String.raw`Null byte: \x00 or %00 — can truncate log entries in C-backed loggers`,
    // oxlint-disable-next-line no-control-regex
    pattern: /\0|%00/,
  },
  {
    id: 'log-ansi-escape',
    description: 'ANSI escape sequence: ESC[ — can manipulate terminal output when logs are tailed',
    // oxlint-disable-next-line no-control-regex
    pattern: /\u001b\[/,
  },
];
