import type { ProviderErrorDiagnostics } from '../../models/errors.ts';

/** A provider that refuses one tool's schema refuses the whole request; this names the tool, if it was offered. */
export function rejectedToolNameFromError(
  error: Pick<ProviderErrorDiagnostics, 'providerCode' | 'messagePreview'> | undefined,
  offered: readonly string[],
): string | undefined {
  const { providerCode = '', messagePreview = '' } = error ?? {};
  const refusesSchema =
    providerCode.toLowerCase().includes('invalid_function_parameters') ||
    /invalid[ _]function[ _]parameters|invalid schema for (?:function|tool)/i.test(messagePreview);
  const name = refusesSchema ? /(?:function|tool)\s+['"`]([\w.-]+)['"`]/i.exec(messagePreview)?.[1] : undefined;
  return offered.find((candidate) => candidate === name);
}

export const withoutDroppedTools = <T extends { name: string }>(
  tools: readonly T[],
  dropped: ReadonlySet<string>,
): T[] => tools.filter(({ name }) => !dropped.has(name));
