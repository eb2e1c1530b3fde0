/*
 * Looks through a settings change from a window before it is merged, and returns the first
 * refusal, or undefined when nothing stands against it. The change is unknown data, so a section
 * is read only once it proves to be a record. A marketplace, appearance, shortcuts, chat or llm
 * section of another shape passes here, while permissions must have its exact shape. The present
 * settings are needed for shortcuts alone, because bindings arrive as a patch on the present ones.
 */
import type { IpcFailure } from '../../../contract/ipc-result.ts';
import type { AppSettings, AppSettingsPatch } from '../../../shared/app-settings.ts';
import { isValidFontFamilyOverride } from '../../../shared/appearance/font-family.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { hasExactKeys, isRecord } from '../../../shared/is-record.ts';
import { isNonNegativeSafeInteger } from '../../../shared/safe-integer.ts';
import { applyShortcutBindingsPatch, ShortcutBindingError } from '../../../shared/shortcuts/bindings.ts';
import { validateFoundryEndpoint } from '../../models/routes/foundry-endpoint.ts';
import { platform } from '../../settings/normalize-sections.ts';

// A window may change most settings. Refused is what the main process alone writes, and what would break a running
// service; anything else that is wrong falls back to its old value when the change is merged.

const MAIN_OWNED: Readonly<Record<string, string>> = {
  a2aRemote: 'a2a-remote-settings-main-owned',
  upstreamProxy: 'upstream-proxy-settings-main-owned',
  appliedMigrations: 'applied-migrations-main-owned',
};
const MAIN_OWNED_LISTS = ['installedThemeBundleIds', 'installedLanguagePacks'];
const DISPLAY_LEVELS: readonly unknown[] = ['tools', 'reasoning', 'full'];

/**
 * The message field is left out when there is no text, so a window can tell a bare code from one
 * with an explanation.
 */
const refuse = (error: string, message?: string): IpcFailure => ({ ok: false, error, ...(message && { message }) });

/** Throws for a font that no page may be given: the request fails then. */
export function refuseSettingsChange(change: unknown, current: Pick<AppSettings, 'shortcuts'>): IpcFailure | undefined {
  if (!isRecord(change)) return refuse('invalid-input');
  // The mere presence of the key counts, not its value: { a2aRemote: undefined } is refused too.
  for (const [section, error] of Object.entries(MAIN_OWNED)) if (Object.hasOwn(change, section)) return refuse(error);
  const { marketplace, appearance, permissions, shortcuts, chat, llm } = change;
  if (isRecord(marketplace) && MAIN_OWNED_LISTS.some((list) => Object.hasOwn(marketplace, list))) {
    return refuse('legacy-marketplace-lists-main-owned');
  }
  const font = isRecord(appearance) ? appearance.terminalFont : undefined;
  if (isRecord(font) && Object.hasOwn(font, 'family') && !isValidFontFamilyOverride(font.family)) {
    throw new Error('Invalid terminal font family');
  }
  // The section must hold this one key and nothing else. { ownerAwayAutoSkipMinutes: 0 } passes;
  // 1.5, or a second key beside it, refuses the whole change.
  if (permissions !== undefined && !isOwnerAwayChange(permissions)) {
    return refuse('invalid-owner-away-auto-skip', 'Owner-away auto-skip must be a nonnegative integer.');
  }
  // Each check gives undefined when it has no objection, so ?? moves on to the next and the first
  // refusal wins: bindings, then display level, then models.
  return (
    refuseBindings(shortcuts, current) ??
    (isRecord(chat) && Object.hasOwn(chat, 'processingDisplayLevel') && !isDisplayLevel(chat.processingDisplayLevel)
      ? refuse(
          'invalid-processing-display-level',
          'chat.processingDisplayLevel must be one of: tools, reasoning, full.',
        )
      : undefined) ??
    (isRecord(llm) ? refuseModels(llm) : undefined)
  );
}

/** The one permission setting that a form may write by itself. */
const isOwnerAwayChange = (permissions: unknown): permissions is AppSettingsPatch['permissions'] =>
  isRecord(permissions) &&
  hasExactKeys(permissions, ['ownerAwayAutoSkipMinutes']) &&
  isNonNegativeSafeInteger(permissions.ownerAwayAutoSkipMinutes);

const isDisplayLevel = (value: unknown): boolean => DISPLAY_LEVELS.includes(value);

function refuseBindings(shortcuts: unknown, current: Pick<AppSettings, 'shortcuts'>): IpcFailure | undefined {
  if (!isRecord(shortcuts) || shortcuts.bindings === undefined) return undefined;
  try {
    // A trial run: the result is dropped, and only whether the patch throws matters here.
    applyShortcutBindingsPatch(current.shortcuts, shortcuts.bindings, platform);
    return undefined;
  } catch (error) {
    // Only an error about the bindings themselves becomes an answer. Another one is no fault of
    // the input and makes the request fail.
    if (error instanceof ShortcutBindingError) return refuse('invalid-shortcut-binding', error.message);
    throw error;
  }
}

function refuseModels(llm: Record<string, unknown>): IpcFailure | undefined {
  // The runtime for chat is chosen through the subscription requests, which check it first, so a
  // plain update may not even name it.
  if (Object.hasOwn(llm, 'activeChatRuntime')) {
    return refuse('active-chat-runtime-requires-subscription-selection');
  }
  const foundry = isRecord(llm.vendors) ? llm.vendors['azure-foundry'] : undefined;
  const baseUrl = isRecord(foundry) ? foundry.baseUrl : undefined;
  // A change that does not mention the address has nothing to check.
  if (baseUrl === undefined) return undefined;
  if (typeof baseUrl !== 'string') return refuse('invalid-foundry-endpoint', 'baseUrl must be a string');
  if (baseUrl.trim() === '') return undefined; // the address is taken away
  try {
    validateFoundryEndpoint(baseUrl);
    return undefined;
  } catch (error) {
    return refuse('invalid-foundry-endpoint', errorMessageOf(error));
  }
}
