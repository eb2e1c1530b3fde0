import { registerAppIpc } from './app/register-app-ipc.ts';
import { registerAuditIpc } from './audit/register-audit-ipc.ts';
import { registerDiagnosticsIpc } from './diagnostics/register-diagnostics-ipc.ts';
import { registerUsageIpc } from './usage/register-usage-ipc.ts';
import { registerBrowserIpc, registerSurfaceIpc } from './browser/register-browser-ipc.ts';
import { registerBrowserWorkspaceIpc } from './browser-workspace/register-browser-workspace-ipc.ts';
import { registerChatIpc } from './chat/register-chat-ipc.ts';
import { registerAttachIpc } from './attach/register-attach-ipc.ts';
import { registerDevIpc } from './dev/register-dev-ipc.ts';
import { registerHomeDocsIpc } from './home-docs/register-home-docs-ipc.ts';
import { registerHostIpc } from './host/register-host-ipc.ts';
import { registerJudgeIpc } from './judge/register-judge-ipc.ts';
import { registerLlmIpc } from './llm/register-llm-ipc.ts';
import { registerMemoryIpc } from './memory/register-memory-ipc.ts';
import { registerNotificationIpc } from './notification/register-notification-ipc.ts';
import { registerOnboardingIpc } from './onboarding/register-onboarding-ipc.ts';
import { registerPermissionsIpc } from './permissions/register-permissions-ipc.ts';
import { registerPreviewIpc } from './preview/register-preview-ipc.ts';
import { registerPromptsIpc } from './prompts/register-prompts-ipc.ts';
import { registerSessionGoalIpc } from './session-goal/register-session-goal-ipc.ts';
import { registerSessionTasksIpc } from './session-tasks/register-session-tasks-ipc.ts';
import { registerSettingsIpc } from './settings/register-settings-ipc.ts';
import { registerShellIpc } from './shell/register-shell-ipc.ts';
import { registerSideChatIpc } from './side-chat/register-side-chat-ipc.ts';
import { registerSkillsIpc } from './skills/register-skills-ipc.ts';
import { registerStarredIpc } from './starred/register-starred-ipc.ts';
import { registerTelemetryIpc } from './telemetry/register-telemetry-ipc.ts';
import { registerTerminalIpc } from './terminal/register-terminal-ipc.ts';
import { registerUpdateIpc } from './update/register-update-ipc.ts';
import { registerNativeMenuIpc } from './ui-menus/register-native-menu-ipc.ts';
import { registerWindowIpc } from './window/register-window-ipc.ts';
import { registerWorkspaceIpc } from './workspace/register-workspace-ipc.ts';
import { registerWorkApprovalsIpc } from './work-approvals/register-work-approvals-ipc.ts';
import type { DomainLinks, DomainName, IpcHandlerContext } from './register-ipc.ts';

export type DomainRegistration = (context: IpcHandlerContext, links: DomainLinks) => void;

const notBuiltYet = undefined;

/**
 * Which function answers the requests of which domain, for example `alerts: registerAlertsIpc`. Requests of a domain that
 * is not built yet are rejected; one that is built answers all of its channels.
 */
export const domains: Readonly<Record<DomainName, DomainRegistration | undefined>> = {
  settings: registerSettingsIpc,
  onboarding: registerOnboardingIpc,
  chat: registerChatIpc,
  sideChat: registerSideChatIpc,
  plugins: notBuiltYet,
  mcp: notBuiltYet,
  prompts: registerPromptsIpc,
  homeDocs: registerHomeDocsIpc,
  usage: registerUsageIpc,
  llm: registerLlmIpc,
  memory: registerMemoryIpc,
  starred: registerStarredIpc,
  feedback: notBuiltYet,
  agents: notBuiltYet,
  skills: registerSkillsIpc,
  installedContent: notBuiltYet,
  pluginStudio: notBuiltYet,
  gitRuntime: notBuiltYet,
  gitMarketplace: notBuiltYet,
  audit: registerAuditIpc,
  diagnostics: registerDiagnosticsIpc,
  security: notBuiltYet,
  permissions: registerPermissionsIpc,
  judge: registerJudgeIpc,
  window: registerWindowIpc,
  routines: notBuiltYet,
  sessionTasks: registerSessionTasksIpc,
  sessionGoal: registerSessionGoalIpc,
  app: registerAppIpc,
  update: registerUpdateIpc,
  bootstrap: notBuiltYet,
  runtime: notBuiltYet,
  notification: registerNotificationIpc,
  telemetry: registerTelemetryIpc,
  shell: registerShellIpc,
  host: registerHostIpc,
  workApprovals: registerWorkApprovalsIpc,
  alerts: notBuiltYet,
  workBoard: notBuiltYet,
  preview: registerPreviewIpc,
  documentEngine: notBuiltYet,
  workspace: registerWorkspaceIpc,
  nativeMenus: registerNativeMenuIpc,
  attach: registerAttachIpc,
  terminal: registerTerminalIpc,
  browser: registerBrowserIpc,
  browserWorkspace: registerBrowserWorkspaceIpc,
  surface: registerSurfaceIpc,
  remoteA2a: notBuiltYet,
  tailnetSharing: notBuiltYet,
  tailnetObserver: notBuiltYet,
  telegramConnection: notBuiltYet,
  development: registerDevIpc,
};
