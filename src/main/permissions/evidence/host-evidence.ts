/*
 * Ties the evidence sources to this host's rule matchers, shell inspection, file and address
 * screening, and remembered denials. It holds no state; each entry only adapts arguments or
 * results to the shape that the evidence functions expect.
 */
import { inspectBashCommand, inspectPowerShellCommand } from '../../shell-analysis/host-shell-checks.ts';
import { sensitiveFilePattern } from '../../shell-analysis/paths/file-admission.ts';
import { powerShellReader } from '../../shell-analysis/powershell/reader.ts';
import { screenUrlEgress } from '../../shell-analysis/risk/url-egress.ts';
import { stripHeredocLiteralData } from '../rules/heredoc-admission.ts';
import { matchShellRules } from '../rules/shell-rules.ts';
import { matchToolRules } from '../rules/tool-rules.ts';
import type { EvidenceSources } from './evidence-sources.ts';
import { rememberedDenial } from './remembered-denial.ts';

/** What this host can find out about a call. */
export const hostEvidence: EvidenceSources = {
  rememberedDenial,
  matchToolRules,
  // The rule lists come in as separate arguments and go on as one array.
  matchShellRules: (call, ...rules) => matchShellRules(call, rules, powerShellReader),
  isSecretFile: (path) => sensitiveFilePattern(path) !== null,
  inspectShell({ dialect, command, cwd }) {
    if (dialect === 'powershell') return inspectPowerShellCommand(command, cwd);
    // Literal heredoc data is taken out before the inspection; when the stripping yields null or
    // undefined, the command is inspected as it was written.
    return inspectBashCommand(stripHeredocLiteralData(command) ?? command, cwd);
  },
  screenUrl(url, allowPrivateNetwork) {
    const screened = screenUrlEgress({ url, allowPrivateNetwork });
    return screened.outcome === 'screened' ? `The address may carry data out (${screened.signal}).` : undefined;
  },
};
