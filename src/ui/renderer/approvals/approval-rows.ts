/*
 * Turns a request into the labelled lines of its card, and into the sentences about its sandbox
 * and about what a remembered answer covers. toolApprovalRows puts the lines together: a caution
 * about the origin, the lines for the category of the tool, the purpose and the verdict. The
 * category lines look for arguments under several usual names and fall back to the whole input, so
 * that a call with unfamiliar names still shows what it does. All functions are pure and take
 * their words from the translator.
 */
import type { Translate } from '../../../i18n/runtime.ts';
import type { ApprovalCard, BrowserOriginScope, ShownSandbox } from '../../../shared/approval.ts';
import type { RiskLevel } from '../../../shared/risk-verdict.ts';

// What a card says about a call, line by line: what it will do, to what, and why it is asked about.

export interface ApprovalRowData {
  readonly label: string;
  readonly value: string;
  readonly monospace?: boolean;
  /**
   * Also read by ApprovalRow: a value marked 'tool-approval-input' is never cut short.
   */
  readonly testId?: string;
}

/** Stands for an argument that isn't there, and is never shown. */
const NO_DATA = '__QOR_NO_APPROVAL_DATA__';

/**
 * Strings stay as they are, without quotes. JSON.stringify gives undefined for values such as
 * undefined itself, which becomes an empty text here.
 */
const asText = (value: unknown): string => (typeof value === 'string' ? value : (JSON.stringify(value, null, 2) ?? ''));

const inputTextOf = ({ args }: Pick<ApprovalCard, 'args'>): string => asText(args);

const riskLabel = (level: RiskLevel, t: Translate): string => {
  switch (level) {
    case 'low':
      return t('toolApprovalDialog.riskLow');
    case 'medium':
      return t('toolApprovalDialog.riskMedium');
    case 'high':
      return t('toolApprovalDialog.riskHigh');
  }
};

/**
 * Names under which tools give what they act on. otherArguments leaves out the same ones, because
 * the target row is meant for them.
 */
const TARGET_KEYS = ['path', 'paths', 'target', 'targets', 'file'];

/** The queue sends by itself what the user has typed before. */
const TYPED_BY_USER: ReadonlySet<string | undefined> = new Set(['user-keyboard', 'queue-auto']);

/**
 * An origin that is absent is not in the set of typed ones, so such a request gets the caution
 * too. The verdict row is always there, the purpose only when one was given.
 */
export function toolApprovalRows(request: ApprovalCard, originLabel: string, t: Translate): ApprovalRowData[] {
  const caution: ApprovalRowData = {
    label: t('toolApprovalDialog.rowCaution'),
    value: t('toolApprovalDialog.cautionNonUserOrigin', { originLabel }),
  };
  const { approvalPurpose } = request;
  return [
    ...(TYPED_BY_USER.has(request.trustOrigin) ? [] : [caution]),
    ...rowsOfCategory(request, t),
    ...(approvalPurpose ? [{ label: t('toolApprovalDialog.rowPurpose'), value: approvalPurpose }] : []),
    { label: t('toolApprovalDialog.rowVerdict'), value: verdictText(request, t) },
  ];
}

/** A call in a browser tab is decided about for its page. */
const pageScopeOf = ({ approvalMemory: memory }: ApprovalCard): BrowserOriginScope | undefined =>
  memory?.kind === 'key' && memory.scope.kind === 'browser-origin' ? memory.scope : undefined;

/** Only the agent knows the tab and its elements by the names that the tool is called with. */
function rowsOfPage({ origin }: BrowserOriginScope, { args }: ApprovalCard, t: Translate): ApprovalRowData[] {
  // The tab's id would mean nothing to the user, so it is taken out before the rest of the input
  // is shown.
  const { tabId: _tab, ...input } = args;
  // The usual port is cut off: an https origin loses a final :443 and an http one a final :80. Any
  // other port stays, so https with :8443 is shown in full. The group that did not match adds
  // nothing.
  const target = {
    label: t('toolApprovalDialog.rowTarget'),
    value: origin.replace(/^(https:.*):443$|^(http:.*):80$/, '$1$2'),
    ...{ monospace: true, testId: 'tool-approval-input' },
  };
  // A call with nothing but a tab id needs no input row.
  if (Object.keys(input).length === 0) return [target];
  return [target, { label: t('toolApprovalDialog.rowInput'), value: asText(input), monospace: true }];
}

function rowsOfCategory(request: ApprovalCard, t: Translate): ApprovalRowData[] {
  // The page goes before the category, since a remembered answer for a browser tab holds for its
  // origin.
  const page = pageScopeOf(request);
  if (page) return rowsOfPage(page, request, t);
  const { args, target, evaluationContext: context, toolCategory } = request;
  const inputText = inputTextOf(request);
  // The first name that has a value wins, in the order given: { path: null, file: 'a.ts' } gives
  // 'a.ts'. Null and undefined count as absent, but false and 0 do not.
  const pick = (...keys: string[]) => {
    const key = keys.find((name) => args[name] !== undefined && args[name] !== null);
    return key === undefined ? NO_DATA : asText(args[key]);
  };
  // The main row of a card always appears, with the fallback when nothing was found. Its test id
  // also keeps the value whole.
  const first = (label: string, value: string, fallback: string): ApprovalRowData => ({
    label,
    value: value === NO_DATA ? fallback : value,
    monospace: true,
    testId: 'tool-approval-input',
  });
  // Leaves the row out when there is nothing to say.
  const optional = (label: string, value: string, monospace = false): ApprovalRowData[] =>
    value === NO_DATA || value === '' ? [] : [{ label, value, ...(monospace && { monospace }) }];

  switch (toolCategory) {
    case 'read': {
      // A path that the host has worked out goes before anything in the arguments. If no name
      // fits, the row shows the whole input.
      const path = target?.filePath ?? pick(...TARGET_KEYS, 'directory', 'resource', 'query', 'url', 'uri');
      return [
        first(t('toolApprovalDialog.rowTarget'), path, inputText),
        ...optional(t('toolApprovalDialog.rowSensitivity'), request.sensitivePathPattern ?? pick('sensitivity')),
      ];
    }
    case 'write': {
      const path = target?.filePath ?? pick(...TARGET_KEYS, 'configKey', 'taskId', 'routineId', 'id');
      // When none of these names is used, all the remaining arguments are listed instead. If there
      // are none either, the row is left out.
      const change = pick('operation', 'action', 'mode', 'patch', 'content', 'body', 'text');
      return [
        first(t('toolApprovalDialog.rowTarget'), path, inputText),
        ...optional(t('toolApprovalDialog.rowChange'), change === NO_DATA ? otherArguments(request) : change, true),
        ...(args['connectToThisChat'] === true
          ? [
              {
                label: t('toolApprovalDialog.rowConnection'),
                value: t('toolApprovalDialog.connectToThisChat'),
                testId: 'tool-approval-connect-row',
              },
            ]
          : []),
        ...optional(t('toolApprovalDialog.rowRecovery'), pick('diff', 'backup', 'rollback', 'undo')),
      ];
    }
    // An endpoint that cannot be found is said to be unspecified, where the other categories show
    // the whole input.
    case 'network':
      return [
        first(
          t('toolApprovalDialog.rowEndpoint'),
          pick('endpoint', 'url', 'uri', 'host', 'baseUrl'),
          t('toolApprovalDialog.endpointNotSpecified'),
        ),
        ...optional(t('toolApprovalDialog.rowMethod'), pick('method', 'httpMethod')),
        ...optional(
          t('toolApprovalDialog.rowPayload'),
          pick('payload', 'body', 'message', 'text', 'input', 'params', 'args'),
          true,
        ),
        ...optional(t('toolApprovalDialog.rowAuthScope'), pick('auth', 'scope', 'scopes', 'tenant', 'account')),
      ];
    case 'shell':
      // The limits row is there even without a context, and then says so. Of the allowed
      // directories only the number is given.
      return [
        first(t('toolApprovalDialog.rowCommand'), pick('command', 'cmd', 'args', 'script', 'argv'), inputText),
        ...optional(t('toolApprovalDialog.rowCwdEnv'), pick('cwd', 'workingDirectory', 'env', 'environment'), true),
        {
          label: t('toolApprovalDialog.rowLimits'),
          value: context
            ? [
                `policy=${context.policyMode}`,
                `headless=${context.headless ? 'yes' : 'no'}`,
                `cwd=${context.executionCwd}`,
                `allowedDirectories=${context.allowedDirectories.length}`,
              ].join(' · ')
            : t('permissionEvaluationContextPanel.noContext'),
        },
      ];
    // A category without names of its own shows all its arguments in one row.
    default:
      return [first(t('toolApprovalDialog.rowInput'), inputText, '')];
  }
}

/** An edit may name its change in its own way. Nobody should agree to one that isn't shown. */
function otherArguments({ args }: ApprovalCard): string {
  // The target has its row already and the connection to the chat gets its own. From { path: 'a',
  // old: 'x', count: 2 } this makes the lines 'old: x' and 'count: 2'.
  const others = Object.entries(args).filter(([key]) => !TARGET_KEYS.includes(key) && key !== 'connectToThisChat');
  return others.length === 0 ? '' : others.map(([key, value]) => `${key}: ${asText(value)}`).join('\n');
}

function verdictText({ userOwnedSurfaceReviewFallback, reviewerVerdict, reason }: ApprovalCard, t: Translate): string {
  // In this case the reviewer's words stand without a risk level. Without a verdict the request's
  // own reason is used, here as below.
  if (userOwnedSurfaceReviewFallback) return reviewerVerdict?.reason ?? reason;
  return reviewerVerdict ? `${riskLabel(reviewerVerdict.level, t)} · ${reviewerVerdict.reason}` : reason;
}

/**
 * One line about how the call is confined, or undefined when nothing is known or the call concerns
 * a browser page.
 */
export function sandboxApprovalRow(request: ApprovalCard, t: Translate): ApprovalRowData | undefined {
  const { executionPlan: plan, sandboxCapability } = request;
  // The plan says how this very call will run, so its capability goes before the general one.
  const capability = plan?.capability ?? sandboxCapability;
  if (!capability || pageScopeOf(request)) return undefined;
  const text = sandboxText(capability, t);
  // The test id tells which of the two the text came from. A plan that needs the user's explicit
  // approval gets the words for allowing once after it.
  return {
    label: t('toolApprovalDialog.rowSandbox'),
    value: plan?.requiresExplicitUserApproval ? `${text} · ${t('toolApprovalDialog.allowOnce')}` : text,
    testId: plan ? 'tool-approval-execution-plan' : 'tool-approval-sandbox',
  };
}

/**
 * The order decides. Partial and filesystem-only sandboxes are named as such even when merely
 * assumed, while any other kind that is only assumed is described as no sandbox.
 */
function sandboxText({ kind, confidence, confines }: ShownSandbox, t: Translate): string {
  if (kind === 'partial') return t('toolApprovalDialog.sandboxPartial');
  if (kind === 'fs-only') return t('toolApprovalDialog.sandboxFsOnly');
  if (kind === 'none' || confidence === 'assumed') return t('toolApprovalDialog.sandboxNone');
  if (kind === 'disposable-container') return t('toolApprovalDialog.sandboxDisposableGuest');
  // Without details, or with all three confined, the sandbox is simply called active. Otherwise
  // each part gets a mark: with only the network confined it is ✓ for net and ✗ for fs and proc.
  if (!confines || (confines.filesystem && confines.process && confines.network)) {
    return t('toolApprovalDialog.sandboxActive', { kind });
  }
  const mark = (isConfined: boolean) => (isConfined ? '✓' : '✗');
  const { network, filesystem, process } = confines;
  return t('toolApprovalDialog.sandboxNetworkOnly', { net: mark(network), fs: mark(filesystem), proc: mark(process) });
}

const FILE_WRITERS = ['write_file', 'edit_file', 'multi_edit', 'apply_patch'];

/** What a remembered answer covers. `path` names where it holds. */
export function rememberScopeLabel(request: ApprovalCard, path: string, t: Translate): string {
  // An absent source counts as built-in, which matters for the shared file permission below.
  const { approvalMemory: memory, toolName, source = 'builtin' } = request;
  // Without a key the answer holds for the exact call, and only the place can be named.
  if (memory?.kind !== 'key') return t('toolApprovalDialog.exactPersistentScope', { path });
  const { scope, key } = memory;
  switch (scope.kind) {
    case 'mcp-tool':
      return t('toolApprovalDialog.rememberScopeMcpTool', {
        serverId: scope.serverId,
        toolName: scope.toolName,
        path,
      });
    case 'origin':
      return t('toolApprovalDialog.rememberScopeOrigin', { toolName, origin: scope.origin, path });
    case 'path': {
      // One remembered path may serve all the file writers, and the label must then name all of
      // them. For a built-in 'edit_file' with a key that starts with 'file-write-path:' it lists
      // four tools; if one condition fails, only the tool itself is named.
      const isShared = source === 'builtin' && FILE_WRITERS.includes(toolName) && key.startsWith('file-write-path:');
      const tools = isShared ? FILE_WRITERS.join(', ') : toolName;
      return t('toolApprovalDialog.rememberScopePath', { toolName: tools, target: scope.path, path });
    }
    case 'paths': {
      // The quotes keep paths apart even when one has a comma or a space in it.
      const target = scope.paths.map((one) => JSON.stringify(one)).join(', ');
      return t('toolApprovalDialog.rememberScopePath', { toolName, target, path });
    }
    case 'transfer': {
      const names = { toolName, source: scope.sourcePath, destination: scope.destinationPath, path };
      // Permission to overwrite the destination goes further than a plain transfer, so it has a
      // text of its own.
      return scope.overwrite
        ? t('toolApprovalDialog.rememberScopeTransferOverwrite', names)
        : t('toolApprovalDialog.rememberScopeTransfer', names);
    }
    case 'command':
      return t('toolApprovalDialog.rememberScopeCommand', { path });
    case 'browser-origin':
    case 'browser-agent-tabs':
      // These hold for the session only, so the place that was passed in is not mentioned.
      return t('toolApprovalDialog.siteSessionOnly');
    case 'terminal-command':
      return t('toolApprovalDialog.rememberScopeTerminalCommand', { cwd: scope.cwd ?? '' });
  }
}
