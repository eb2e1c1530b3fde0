// Options that stand between a program and its subcommand and take the next word with them.
import type { StaticArgv } from '../contracts.ts';
import { normalizedProgramName } from './program-names.ts';

/**
 * Splitting at any white space lets the tables run over several lines; the trim keeps an empty
 * string out of the set.
 */
const set = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/));

/**
 * One list serves four programs, so an option added for one takes a value for the others too.
 */
const containers = set(
  `-H --host -c --context -l --log-level --config --tlscacert --tlscert --tlskey -f --file -p --project-name
   --project-directory --profile --env-file --ansi --parallel --connection --identity --url --root --runroot
   --namespace --address -a -n`,
);
const nodePackages = set('--prefix -C --dir --cwd --filter -F -w --workspace --registry --loglevel --userconfig');

/**
 * Keys are normalized names. An option that is not listed counts as a single word, so a missing
 * entry makes its value look like the subcommand.
 */
const leadingValueOptions: ReadonlyMap<string, ReadonlySet<string>> = new Map([
  ['git', set('-C -c --git-dir --work-tree --namespace --super-prefix --config-env --attr-source')],
  ['docker', containers],
  ['podman', containers],
  ['nerdctl', containers],
  ['docker-compose', containers],
  [
    'kubectl',
    set(
      `-n --namespace --context --cluster --kubeconfig -s --server --user --token --as --as-group --as-uid
       --cache-dir --certificate-authority --client-certificate --client-key --request-timeout --tls-server-name
       -v --v --username --password --profile --profile-output -l --selector -o --output -f --filename`,
    ),
  ],
  ['gh', set('-R --repo --hostname -H --header -X --method -f --raw-field -F --field -q --jq -t --template --input')],
  ['helm', set('-n --namespace --kube-context --kubeconfig')],
  ['terraform', set('-chdir')],
  ['tofu', set('-chdir')],
  [
    'aws',
    set(
      `--profile --region --output --query --endpoint-url --ca-bundle --cli-read-timeout --cli-connect-timeout
       --color --cli-binary-format`,
    ),
  ],
  ['npm', nodePackages],
  ['pnpm', nodePackages],
  ['yarn', nodePackages],
  ['cargo', set('-C --config -Z --color --manifest-path')],
  ['make', set('-C --directory -f --file --makefile -I --include-dir -j --jobs -l -o -W')],
  ['uv', set('--directory --project --config-file --cache-dir --color')],
  ['gcloud', set('--project --account --configuration --format --verbosity')],
  ['systemctl', set('-t --type -p --property -H --host -M --machine -n --lines -o --output')],
]);

export const leadingValueOptionsOf = (program: string): ReadonlySet<string> =>
  leadingValueOptions.get(normalizedProgramName(program)) ?? new Set();

/**
 * Program name, then start position, then end. The positions belong to one argv, so a memo must
 * not be reused for another.
 */
export type LeadingOptionsMemo = Map<string, Map<number, number>>;

/** The index of the first operand behind the options of the command at `index`. */
export function skipLeadingOptions(argv: StaticArgv, index = 0, memo?: LeadingOptionsMemo): number {
  const program = normalizedProgramName(argv[index] ?? '');
  const values = leadingValueOptions.get(program);
  if (!values) return index + 1;
  const ends = memo?.get(program) ?? new Map<number, number>();
  memo?.set(program, ends);
  const visited: number[] = [];
  let at = index + 1;
  // Stops at the first word without a dash, at an unknown word, or at a position solved before.
  // `git -C dir --no-pager status` goes from 1 to 3 to 4, where status is.
  while (!ends.has(at) && argv[at]?.startsWith('-')) {
    visited.push(at);
    if (argv[at] === '--') {
      at++;
      break;
    }
    at += values.has(argv[at]!) ? 2 : 1;
  }
  // A value option at the very end steps past the words: for `git -C` the position is 3 and the
  // answer is cut to 2, the length, meaning that there is no operand.
  const end = Math.min(ends.get(at) ?? at, argv.length);
  // Later calls that start at one of these positions get their answer without walking again.
  for (const start of visited) ends.set(start, end);
  return end;
}

export interface OptionValue {
  option: string;
  value: string;
  consumedNext: boolean;
}

/** The value that the option word at `index` carries or takes, if it takes one. */
export function readOptionValue(
  argv: readonly string[],
  index: number,
  valueOptions: ReadonlySet<string>,
  stopLetters = '',
): OptionValue | null {
  const word = argv[index] ?? '';
  const next = (option: string): OptionValue | null => {
    const value = argv[index + 1];
    return value === undefined ? null : { option, value, consumedNext: true };
  };
  const equals = word.indexOf('=');
  // The name needs three characters, so this is for long options. With -n in the set, -n=5 goes on
  // to the letters below and gives the value "=5".
  if (equals >= 3 && valueOptions.has(word.slice(0, equals))) {
    return { option: word.slice(0, equals), value: word.slice(equals + 1), consumedNext: false };
  }
  if (valueOptions.has(word)) return next(word);
  if (word.startsWith('--')) return null;
  // Reads a cluster letter by letter up to the first that takes a value: with -n in the set, -xn5
  // gives 5 and -xn takes the next word. The first character is not checked, so the caller must
  // pass an option word.
  for (let i = 1; i < word.length; i++) {
    const letter = word[i]!;
    // A stop letter ends the search even if a value option stands behind it in the cluster.
    if (stopLetters.includes(letter)) return null;
    const option = `-${letter}`;
    if (!valueOptions.has(option)) continue;
    const value = word.slice(i + 1);
    return value ? { option, value, consumedNext: false } : next(option);
  }
  return null;
}
