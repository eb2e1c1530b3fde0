/*
 * Hands one appearance down the component tree through a React context, with a hook for reading
 * it.
 */
import { createContext, type ReactNode, use } from 'react';
import type { HostTheme } from '../../../shared/appearance/host-theme.ts';

// The look that plugin content is given, wherever in the page it is shown.
export interface HostAppearance extends HostTheme {
  terminalFontFamily: string;
}

/**
 * The default is undefined, so that a reader outside the provider gets an error from the hook
 * instead of an invented look.
 */
const HostAppearanceContext = createContext<HostAppearance | undefined>(undefined);

export function HostAppearanceProvider({ value, children }: { value: HostAppearance; children: ReactNode }) {
  return <HostAppearanceContext value={value}>{children}</HostAppearanceContext>;
}

export function useHostAppearance(): HostAppearance {
  const appearance = use(HostAppearanceContext);
  if (!appearance) throw new Error('useHostAppearance() must be used inside <HostAppearanceProvider>');
  return appearance;
}
