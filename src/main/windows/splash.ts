import { setTimeout as delay } from 'node:timers/promises';
import { APP_ORIGIN } from '../../desktop/origins.ts';
import type { AppWindow } from '../../desktop/types.ts';
import { t } from '../../i18n/translate.ts';
import type { BootstrapStatus } from '../composition/bootstrap.ts';

// What the first window shows while the host boots, if that keeps the user waiting.
export const SPLASH_PAGE = '/splash/index.html';
export const isSplashUrl = (address: string): boolean => address === APP_ORIGIN + SPLASH_PAGE;

// Long enough to be seen as a picture and not as a flicker.
const MINIMUM_MS = 500;

// A host that is this close to its end is faster without one.
const PATIENCE_MS = 200;

// Looked up before any language is adopted: a splash that changes its language on the way would look broken.
const TEXTS: Readonly<Record<BootstrapStatus, string>> = {
  'be_main.bootstrapStatusPreparingRuntime': t('be_main.bootstrapStatusPreparingRuntime'),
  'be_main.bootstrapStatusLoadingSettingsAndMemory': t('be_main.bootstrapStatusLoadingSettingsAndMemory'),
  'be_main.bootstrapStatusVerifyingPluginIntegrity': t('be_main.bootstrapStatusVerifyingPluginIntegrity'),
  'be_main.bootstrapStatusSyncingMarketplace': t('be_main.bootstrapStatusSyncingMarketplace'),
  'be_main.bootstrapStatusOpeningWorkspace': t('be_main.bootstrapStatusOpeningWorkspace'),
};

let shownAt = 0;
let splash: AppWindow | undefined;
let lastStatus: BootstrapStatus | undefined;

/** The page that the first window opens with. */
export async function splashUnlessReady(booted: Promise<unknown>, page: string): Promise<string> {
  const isReady = booted.then(
    () => true,
    () => false,
  );
  return (await Promise.race([isReady, delay(PATIENCE_MS, false, { ref: false })])) ? page : SPLASH_PAGE;
}

export function markBootstrapSplashShown(window: AppWindow): void {
  shownAt ||= performance.now();
  splash = window;
  if (lastStatus) void updateSplashStatus(lastStatus);
}

export async function waitForMinimumBootstrapSplash(): Promise<void> {
  const rest = shownAt + MINIMUM_MS - performance.now();
  if (shownAt && rest > 0) await delay(rest);
}

export async function updateSplashStatus(status: BootstrapStatus): Promise<void> {
  lastStatus = status;
  if (!splash || splash.destroyed) return;
  try {
    const session = await splash.contents.debug();
    const expression = `globalThis.__qorSetSplashStatus?.(${JSON.stringify(TEXTS[status])})`;
    await session.send('Runtime.evaluate', { expression });
    await session.detach();
  } catch {
    // the window has gone, or shows its interface by now
  }
}
