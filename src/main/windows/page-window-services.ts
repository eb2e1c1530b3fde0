/*
 * Binds the functions that open link, sign-in and partition windows, and the one that clears a
 * partition, to one shell and offers them as host services. Callers need no shell of their own.
 */
import type { DesktopShell } from '../../desktop/shell.ts';
import { openAuthPartitionViewer, type AuthPartitionViewerOptions } from './auth-partition-viewer.ts';
import { clearAuthPartition } from './auth-partitions.ts';
import { type LinkWindowOptions, openLinkWindow } from './link-window.ts';
import type { OpenLogin } from './oauth-login-attempt.ts';
import { type AuthWindowRequest, type AuthWindowResult, openAuthWindow, openOAuthLogin } from './sign-in-windows.ts';

// What plugins, MCP servers and subscriptions may open. The first argument is the window that asks: windows of the browser
// have no parent, so it changes nothing.
export interface PageWindowServices {
  openLinkWindowService(parent: unknown, options: LinkWindowOptions): Promise<void>;
  openAuthPartitionViewerService(parent: unknown, options: AuthPartitionViewerOptions): Promise<void>;
  openAuthWindowService(parent: unknown, request: AuthWindowRequest): Promise<AuthWindowResult>;
  clearAuthPartitionService(partition: string): Promise<void>;
  readonly openOAuthLogin: OpenLogin;
}

/**
 * Adds types only, no values: code that builds a DesktopHostServices has to put the members in
 * itself.
 */
declare module '../composition/host-services.ts' {
  interface DesktopHostServices extends PageWindowServices {}
}

/**
 * Each entry hands back the promise of the function it calls, so a failure reaches the caller
 * unchanged. The three that take a parent drop it; the other two have none in their signature.
 */
export const createPageWindowServices = (shell: DesktopShell): PageWindowServices => ({
  openLinkWindowService: (_parent, options) => openLinkWindow(shell, options),
  openAuthPartitionViewerService: (_parent, options) => openAuthPartitionViewer(shell, options),
  openAuthWindowService: (_parent, request) => openAuthWindow(shell, request),
  clearAuthPartitionService: (partition) => clearAuthPartition(shell, partition),
  openOAuthLogin: (url, options) => openOAuthLogin(shell, url, options),
});
