/*
 * Shows a conversation's plugin calls and tool calls in two sections, each with a count and a line
 * of text when it has no entries. The digest arrives ready-made through props, and nothing here
 * fetches or stores it. Plugin calls go to the imported ActivityRow, while tool calls are drawn by
 * ToolCallRow, which builds a line of facts from whichever optional fields the call has.
 */
import type { ToolActivityDigest, ToolCallItem } from '../../chat/pane/activity/tool-activity-digest.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { durationUnits, formatDuration } from '../../kit/format-duration.ts';
import { ActivityStatus } from './activity-status.tsx';
import { ActivityRow } from './tool-activity-summary.tsx';

/** Every call of a conversation. */
export function ToolActivityTab({ activity }: { activity: ToolActivityDigest }) {
  const { t } = useI18n();
  const { pluginCalls, toolCalls, toolCallCount } = activity;
  return (
    <div
      data-testid="chat-side-panel-activity-workspace"
      className="flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto p-3"
    >
      <section data-testid="chat-side-panel-activity-plugins">
        <Heading title={t('toolActivity.pluginCallsTitle')} count={pluginCalls.length} />
        {pluginCalls.length === 0 && <Nothing text={t('toolActivity.noPluginCalls')} />}
        {pluginCalls.map((item) => (
          <ActivityRow key={item.id} item={item} onOpenItem={() => {}} />
        ))}
      </section>
      <section data-testid="chat-side-panel-activity-tools">
        <Heading title={t('toolActivity.toolCallsTitle')} count={toolCallCount} />
        {toolCalls.length === 0 && <Nothing text={t('toolActivity.noToolCalls')} />}
        {toolCalls.map((call) => (
          <ToolCallRow key={call.id} call={call} />
        ))}
      </section>
    </div>
  );
}

const Heading = ({ title, count }: { title: string; count: number }) => (
  <h3 className="flex items-center gap-1.5 pb-1 text-meta font-medium text-muted-foreground">
    {title}
    <span className="tabular-nums">{count}</span>
  </h3>
);

const Nothing = ({ text }: { text: string }) => <p className="px-2 py-1 text-ui text-muted-foreground">{text}</p>;

function ToolCallRow({ call }: { call: ToolCallItem }) {
  const { t, locale } = useI18n();
  const { name, status, source, pluginId, mcpServerId, startedAt, durationMs, argument } = call;
  // The first id that is present wins: a call with pluginId 'p' and mcpServerId 'm' is labelled
  // 'p'. Only without both does source count, and of its values just 'builtin' is translated.
  const sourceLabel = pluginId ?? mcpServerId ?? (source === 'builtin' ? t('toolActivity.builtin') : source);
  // The tests are against undefined, so a start or duration of 0 still gets formatted. A missing
  // one leaves false, which filter(Boolean) drops so that no stray separator appears.
  const facts = [
    sourceLabel,
    startedAt !== undefined &&
      new Date(startedAt).toLocaleTimeString(locale, { hour: '2-digit', minute: '2-digit', second: '2-digit' }),
    durationMs !== undefined && formatDuration(durationMs, durationUnits(locale)),
  ].filter(Boolean);
  return (
    <div
      data-testid="chat-side-panel-activity-tool-row"
      title={argument ? `${name}\n${argument}` : name}
      className="flex items-center gap-2 rounded-control px-2 py-1"
    >
      <div className="min-w-0 flex-1">
        <p className="truncate font-mono text-meta">{name}</p>
        <p className="truncate text-meta text-muted-foreground">{facts.join(' · ')}</p>
        {argument && <p className="truncate font-mono text-meta text-muted-foreground">{argument}</p>}
      </div>
      <ActivityStatus status={status} />
    </div>
  );
}
