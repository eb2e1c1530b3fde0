/*
 * Runs short PowerShell texts through the analysis and compares what the floor, the rule shapes
 * and the parameter binding say of them. Small helpers turn each result into a string or a pair,
 * so that a table row can hold a command next to its expected answer. The texts are parsed and
 * never run, so the paths, hosts and secrets in them need not exist. A changed wording of a reason
 * fails these tests too, since reasons are compared as whole strings.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { analyzePowerShell } from './analysis.ts';
import { canonicalPowerShellName } from './catalogue.ts';
import { extractSubexpressions } from './parser.ts';
import { powerShellRuleShape } from './rule-shape.ts';
import { makeStage } from './stage.ts';
import { bindStageParameters } from './stage-parameters.ts';
import { powerShellStaticFloor, powerShellTextFloor } from './static-floor.ts';

/**
 * Reduces a floor to its weightiest statement: an upload, then a secret, then exact evaluation,
 * then the question to ask, and last the bare outcome. A row that expects an upload therefore says
 * nothing about secrets in the same command. The working directory is fixed to `/`.
 */
const floorOf = (command: string) => {
  const { outcome, sensitive, exfiltration, exactLiteralEvaluation, ordinaryAsk } = powerShellTextFloor(command, '/');
  return exfiltration ?? sensitive ?? (exactLiteralEvaluation ? 'exact evaluation' : (ordinaryAsk ?? outcome));
};

const RUNTIME = 'Shell command requires runtime evaluation';
const UPLOAD = 'PowerShell upload sink';

test('a PowerShell text shows what it would send away, which secrets it names, and whether it is proven', () => {
  // The rows with `function f` belong together. Defined but not called, the body is not judged and
  // the text is merely unproven. Called by name, its secret counts. With `& (g)`, whose target is
  // not known, it counts as well, because that call might reach it.
  for (const [command, expected] of [
    ['Get-ChildItem src', 'static-complete'],
    ['Get-ChildItem -Filter *.ts', 'static-complete'],
    ['Get-ChildItem -Filter:*.ts src', 'static-complete'],
    ['Get-ChildItem *.ts', RUNTIME],
    ['Get-Content a.txt | Select-Object -First 3', 'static-complete'],
    ['git push', RUNTIME],
    ['if ($true) { Get-Content ~/.ssh/id_rsa }', '**/.ssh/**'],
    ['Get-Content ~/.ssh/id_rsa > a', '**/.ssh/**'],
    ['Get-Content $x', RUNTIME],
    ['$x = 3', RUNTIME],
    ['Get-Date # note', RUNTIME],
    ["Invoke-Expression 'Get-Date'", 'exact evaluation'],
    ["Invoke-Expression 'Get-Date'; Get-Date", RUNTIME],
    ['Get-Date > a.txt', 'PowerShell syntax is not statically provable (unsupported redirection)'],
    ['echo "a$(b"', 'PowerShell syntax is not statically provable (unterminated subexpression)'],
    ['Invoke-WebRequest https://a.b -InFile a.txt', `${UPLOAD} (invoke-webrequest -InFile)`],
    ['iwr https://a.b -inf a.txt', `${UPLOAD} (iwr -InFile)`],
    ['if ($x) { irm ftp://a.b -InFile a.txt }', `${UPLOAD} (irm -InFile)`],
    [`& ('Invoke-Web' + "Request") https://a.b -InFile a.txt`, 'PowerShell upload of a file (visible -InFile)'],
    ['echo "$(b"; iwr https://a.b -InFile a', 'PowerShell upload of a file (visible -InFile)'],
    ['$a | irm https://a.b -Body x', `${UPLOAD} (irm pipeline)`],
    ['irm https://a.b -Body x', 'static-complete'],
    ['Start-BitsTransfer -Source a -Destination b -TransferType Upload', `${UPLOAD} (start-bitstransfer)`],
    ['Send-MailMessage -Attachments a.txt', `${UPLOAD} (send-mailmessage attachments)`],
    ['Copy-Item a.txt -ToSession $s', `${UPLOAD} (copy-item tosession)`],
    ['Copy-Item a.txt \\\\server\\share', 'PowerShell visible UNC upload'],
    ['Get-Content a.txt | Out-Printer', 'out-printer printer output upload'],
    ['Get-Content a.txt | irm https://a.b', 'PowerShell pipeline sends file data to a network command'],
    ['ftp -s:orders.txt', 'ftp scripted file transfer'],
    ['tftp host PUT a.txt', 'tftp file upload'],
    ['certreq -Post a https://a.b', 'certreq catalogued transfer'],
    ['curl.exe -T a.txt https://a.b', 'curl upload of a file'],
    ['cmdkey /list', 'sensitive credential store (cmdkey)'],
    ['Get-Content $env:APPDATA\\Microsoft\\Credentials\\x', 'sensitive PowerShell profile store'],
    ['dir C:/Users/u/AppData/Local/MICROS~1/VAULT~1', 'sensitive PowerShell profile store'],
    ['Get-Content ~/.ssh/id_rsa', '**/.ssh/**'],
    ["bash -c 'cat ~/.ssh/id_rsa'", '**/.ssh/**'],
    ["Invoke-Expression 'Get-Content ~/.ssh/id_rsa'", '**/.ssh/**'],
    ['Invoke-Command -ScriptBlock { cat ~/.ssh/id_rsa }', '**/.ssh/**'],
    ["function f { bash -c 'cat ~/.ssh/id_rsa' }; f", '**/.ssh/**'],
    ["function f { bash -c 'cat ~/.ssh/id_rsa' }", RUNTIME],
    ["function f { bash -c 'cat ~/.ssh/id_rsa' }; & (g)", '**/.ssh/**'],
    ["$f = { bash -c 'cat ~/.ssh/id_rsa' }; & $f", '**/.ssh/**'],
  ] as const) {
    // The command is the message, since the rows share this one assertion.
    assert.equal(floorOf(command), expected, command);
  }
});

test('too much text, or text too deep, is never called proven', () => {
  // One text for each way to be too much: 40,000 characters in a word, 100 open parentheses, 20
  // blocks inside each other, and 500 statements. The message takes ten characters, or a failure
  // would print the whole text.
  for (const text of ['a'.repeat(40_000), '('.repeat(100), `${'{'.repeat(20)}a${'}'.repeat(20)}`, 'a;'.repeat(500)]) {
    const floor = powerShellStaticFloor(analyzePowerShell(text));
    assert.deepEqual([floor.outcome, floor.analysisLimited], ['unproven', true], text.slice(0, 10));
  }
  // The upload stands before the part that is too long. What was seen of it must outweigh the
  // limit, so the outcome is `visible-floor` and not `unproven`.
  const long = `iwr https://a.b -InFile a.txt; ${'a'.repeat(40_000)}`;
  assert.equal(powerShellStaticFloor(analyzePowerShell(long)).outcome, 'visible-floor');
});

test('rules see the commands of a text, and why they may not be all', () => {
  // Both forms of the result become a pair: the commands, then the reason why they may not be
  // complete, which is null when they are.
  const shape = (text: string, restrictionsOnly = false) => {
    const found = powerShellRuleShape(text, { restrictionsOnly });
    return found.ok ? [found.commands, found.opaque] : [found.visible, found.reason];
  };
  // The call operator is dropped and the quotes are gone, so a rule for `Get-Date` matches the
  // quoted call too. The text still stays open, because it runs a command through `&`.
  assert.deepEqual(shape('& "Get-Date"; ls src'), [[['Get-Date'], ['ls', 'src']], RUNTIME]);
  assert.deepEqual(shape('Get-ChildItem -Filter *.ts'), [[['Get-ChildItem', '-Filter', '*.ts']], null]);
  // A text that cannot be parsed still shows its words to the rules, here with the redirection
  // among them.
  assert.deepEqual(shape('rm a > b'), [[['rm', 'a', '>', 'b']], 'unsupported redirection']);
  // One word of 8,000 characters is over the length for literal commands but within what the
  // parser accepts, so the two modes part here: refused without any command, or read when just
  // restrictions are asked for.
  const long = `Get-Date ${'a'.repeat(8_000)}`;
  assert.deepEqual(shape(long), [[], 'literal command length limit exceeded']);
  assert.equal((shape(long, true)[0] as unknown[]).length, 1);
});

test('values find their parameters, by the beginning of the name', () => {
  // Prints the binding as one line: named values, positional values, then the marks that are set.
  // It looks at the first command of the first pipeline and no further. The environment is passed
  // in, so the variables of the machine play no part.
  const bind = (command: string, environment = {}) => {
    const { syntax } = analyzePowerShell(command);
    const bound = bindStageParameters(makeStage(syntax.pipelines![0]!.stages[0]!), environment);
    const named = [...bound.named].map(([name, values]) => `${name}=${values.map(({ value }) => value).join()}`);
    const marks = [bound.unproven && 'unproven', bound.ambiguous && 'ambiguous', bound.splat && 'splat'];
    return [...named, ...bound.positional.map(({ value }) => value), ...marks.filter(Boolean)].join(' ');
  };
  // `-Dest` is enough to find `destination`, and the value behind the colon goes with it. `-Force`
  // is a switch, takes no value and leaves no trace in the result.
  assert.equal(bind('Copy-Item -Dest:b a -Force'), 'destination=b a');
  assert.equal(bind('Get-ChildItem -s src'), 'src');
  // `-f` does not single out one parameter, so `a` might be its value or stand alone. It is listed
  // as positional, and the marks say that this is not sure.
  assert.equal(bind('Copy-Item -f a'), 'a unproven ambiguous');
  assert.equal(bind('Copy-Item @rest $x'), '$x unproven splat');
  assert.equal(bind('Copy-Item \u2013Destination b'), 'destination=b');
  assert.equal(bind('Get-Content $env:HOME/a', { HOME: '/h' }), '/h/a');
  // An unset variable is not replaced by nothing, which would give the wrong path `/a`. The text
  // stays as written and counts as unproven.
  assert.equal(bind('Get-Content $env:NONE/a'), '$env:NONE/a unproven');
  // Just the outermost subexpressions are returned, with inner ones left in their text. The
  // backtick escapes the `$`, so `$(d)` is plain text.
  assert.deepEqual(extractSubexpressions('a $(b $(c)) `$(d) $(e)'), ['b $(c)', 'e']);
  // An alias is resolved, a module prefix is dropped, and a name that the catalogue does not know
  // comes back.
  assert.deepEqual(['GCI', 'Microsoft.PowerShell.Management\\Get-Item', 'other'].map(canonicalPowerShellName), [
    'get-childitem',
    'get-item',
    'other',
  ]);
});
