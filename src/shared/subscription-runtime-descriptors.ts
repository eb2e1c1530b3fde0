import type { LLMVendor } from './models/vendors.ts';
import { isSubscriptionRuntimeId, type SubscriptionRuntimeId } from './subscription-runtimes.ts';

/** How to get a program that is missing. */
export interface InstallGuidance {
  readonly documentationUrl: string;
  readonly commands: readonly { readonly label: string; readonly command: string }[];
}

/** What a window says of a program that answers chat on the user's own plan, and what it offers for it. */
export interface SubscriptionRuntimeDescriptor {
  readonly id: SubscriptionRuntimeId;
  readonly label: string;
  /** The plan that is drawn on. */
  readonly planName: string;
  /** The name of the way in. */
  readonly cliName: string;
  readonly transport: 'codex-app-server' | 'chatgpt-plan-direct' | 'acp' | 'claude-cli';
  /** Found by the application, pointed at by the user, or no program at all. */
  readonly executable: 'discovered' | 'user-selected' | 'none';
  readonly loginMethods: readonly ('browser' | 'device-code')[];
  /** The application can sign the account out. */
  readonly supportsManagedLogout: boolean;
  readonly supportsModelSelection: boolean;
  /** A choice without a model means the program's own. */
  readonly offersCliDefaultModel?: true;
  readonly requiresModelSelection?: true;
  readonly minimumVersion?: string;
  readonly installGuidance?: InstallGuidance;
  /** Where the user manages the plan's usage, if that is known. */
  readonly usageSettingsUrl?: string;
  /** Whose facts tell whether a model takes images. */
  readonly imageInputFollowsModelOf?: LLMVendor;
  readonly offersReasoningSpeed?: true;
}

const guidance = (documentationUrl: string, commands: Record<string, string>): InstallGuidance =>
  Object.freeze({
    documentationUrl,
    commands: Object.freeze(Object.entries(commands).map(([label, command]) => Object.freeze({ label, command }))),
  });

export const SUBSCRIPTION_RUNTIME_DESCRIPTORS: readonly SubscriptionRuntimeDescriptor[] = Object.freeze([
  {
    id: 'codex',
    label: 'Codex',
    planName: 'ChatGPT',
    cliName: 'Codex CLI',
    transport: 'codex-app-server',
    executable: 'discovered',
    loginMethods: ['browser', 'device-code'],
    supportsManagedLogout: true,
    supportsModelSelection: true,
    minimumVersion: '0.152.0',
    installGuidance: guidance('https://developers.openai.com/codex/cli', {
      'macOS / Linux': 'curl -fsSL https://chatgpt.com/codex/install.sh | sh',
      'Windows (PowerShell)': 'powershell -ExecutionPolicy ByPass -c "irm https://chatgpt.com/codex/install.ps1 | iex"',
      npm: 'npm install -g @openai/codex',
      Homebrew: 'brew install --cask codex',
    }),
  },
  {
    id: 'chatgpt-plan',
    label: 'ChatGPT plan',
    planName: 'ChatGPT',
    cliName: 'Sign in with ChatGPT',
    transport: 'chatgpt-plan-direct',
    executable: 'none',
    loginMethods: ['browser'],
    supportsManagedLogout: true,
    supportsModelSelection: true,
    requiresModelSelection: true,
    usageSettingsUrl: 'https://chatgpt.com/settings/usage',
    imageInputFollowsModelOf: 'openai',
    offersReasoningSpeed: true,
  },
  {
    id: 'kimi-code',
    label: 'Kimi Code',
    planName: 'Kimi',
    cliName: 'Kimi Code CLI',
    transport: 'acp',
    executable: 'user-selected',
    loginMethods: ['device-code'],
    supportsManagedLogout: false,
    supportsModelSelection: false,
  },
  {
    id: 'grok-build',
    label: 'Grok Build',
    planName: 'Grok',
    cliName: 'Grok Build CLI',
    transport: 'acp',
    executable: 'user-selected',
    loginMethods: ['device-code'],
    supportsManagedLogout: true,
    supportsModelSelection: false,
  },
  {
    id: 'claude-code',
    label: 'Claude Code',
    planName: 'Claude',
    cliName: 'Claude Code CLI',
    transport: 'claude-cli',
    executable: 'discovered',
    loginMethods: ['browser'],
    supportsManagedLogout: true,
    supportsModelSelection: true,
    offersCliDefaultModel: true,
    minimumVersion: '2.1.89',
    installGuidance: guidance('https://code.claude.com/docs/en/setup', {
      'macOS / Linux': 'curl -fsSL https://claude.ai/install.sh | bash',
      'Windows (PowerShell)': 'irm https://claude.ai/install.ps1 | iex',
      Homebrew: 'brew install --cask claude-code',
      WinGet: 'winget install Anthropic.ClaudeCode',
    }),
  },
]);

/** The API of the same family of models. */
export const SUBSCRIPTION_RUNTIME_API_COUNTERPART = {
  codex: 'openai',
  'claude-code': 'claude',
  'grok-build': 'xai',
  'kimi-code': 'moonshot',
} as const satisfies Partial<Record<SubscriptionRuntimeId, LLMVendor>>;

/** Two ways of signing in to one plan: the user chooses between them. */
export const SUBSCRIPTION_RUNTIME_ROW_PARTNER = { 'chatgpt-plan': 'codex' } as const satisfies Partial<
  Record<SubscriptionRuntimeId, SubscriptionRuntimeId>
>;

export const subscriptionRuntimeDescriptor = (id: unknown): SubscriptionRuntimeDescriptor | undefined =>
  isSubscriptionRuntimeId(id) ? SUBSCRIPTION_RUNTIME_DESCRIPTORS.find((row) => row.id === id) : undefined;

const EFFORTS = { instant: 'none', medium: 'medium', high: 'high' } as const;
export type SubscriptionReasoningSpeed = keyof typeof EFFORTS;

export function subscriptionReasoningSpeedEffort(speed: string): (typeof EFFORTS)[SubscriptionReasoningSpeed] {
  if (!Object.hasOwn(EFFORTS, speed)) throw new Error(`unknown reasoning speed: ${speed}`);
  return EFFORTS[speed as SubscriptionReasoningSpeed];
}
