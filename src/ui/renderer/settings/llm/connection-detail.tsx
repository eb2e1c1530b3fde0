/*
 * Draws the form that connects a provider through its API: key, address, wire format or Vertex
 * project, depending on the vendor. fieldsOf decides which fields stand open and which one goes
 * into a fold, and the component then picks those from a table of all the fields. Typed values
 * live in the draft of useConnectionDraft, which also supplies connecting, removing the key, the
 * busy flag and the failure text. Submitting runs connect and then tells the parent through
 * onConnected.
 */
import { type ComponentProps, type ReactNode, useId } from 'react';
import { CUSTOM_PROVIDER_WIRES, type CustomProviderWire } from '../../../../shared/models/llm-settings.ts';
import { officialBaseUrl } from '../../../../shared/models/vendor-presets.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Input, Label, NativeSelect, NativeSelectOption } from '../../kit/form.tsx';
import { connectionKindOf } from '../blocks/connection-kind.ts';
import { keyNameOf, type LlmConnection } from './connections.ts';
import { useConnectionDraft } from './use-connection-draft.ts';
import type { LlmTabData } from './use-llm-tab-settings.ts';

interface ConnectionDetailProps {
  tab: LlmTabData;
  connection: LlmConnection;
  onConnected: () => void;
}

type FieldName = 'key' | 'address' | 'wire' | 'vertexProject' | 'vertexLocation';

/**
 * The Record type demands a label for each wire, so a new wire does not compile until it is named
 * here.
 */
const WIRE_LABELS: Readonly<Record<CustomProviderWire, string>> = {
  'openai-chat': 'OpenAI Chat Completions',
  'openai-responses': 'OpenAI Responses',
  'anthropic-messages': 'Anthropic Messages',
  'google-gemini': 'Google Gemini',
};

/** What has to be filled in, and what only some people need. */
function fieldsOf({ apiVendorId: vendor, presetId }: LlmConnection): { first: FieldName[]; more?: FieldName } {
  // Checked before the vendor, because a preset needs nothing but a key whatever its vendor is.
  if (presetId) return { first: ['key'] };
  // Vertex gets no key field at all, just the project and the location.
  if (vendor === 'vertex-ai') return { first: ['vertexProject', 'vertexLocation'] };
  if (vendor === 'azure-foundry') return { first: ['address', 'key'] };
  // Past the preset check a vendor id is taken for granted, so a connection without a preset must
  // have one.
  const kind = connectionKindOf(vendor!);
  if (kind === 'custom') return { first: ['address', 'wire', 'key'] };
  // A local server needs its address and may have a key, and the others are the reverse: the key
  // stands open and the address is in the fold.
  return kind === 'local' ? { first: ['address'], more: 'key' } : { first: ['key'], more: 'address' };
}

export function ConnectionDetail({ tab, connection, onConnected }: ConnectionDetailProps) {
  const { t } = useI18n();
  // The same draft backs the open fields and the folded one, so a value typed in the fold is part
  // of what connect works with.
  const { draft, change, busy, failure, connect, removeKey } = useConnectionDraft(tab, connection);
  // Decides the placeholder of the key field and whether the button to remove the key is shown. It
  // is separate from isReady, as a key can be stored while the API is not yet configured.
  const hasKey = tab.facts.storedKeys.has(keyNameOf(connection));
  const isReady = connection.apiConfigured;
  const { first, more } = fieldsOf(connection);
  const id = useId();
  // The key is optional in two cases: when it sits in the fold, as for local servers, and for
  // custom providers. The latter are recognised by their three open fields, so giving another
  // vendor a third open field would also change its key label.
  const keyIsOptional = more === 'key' || first.length === 3;

  // Builds a text input bound to the draft entry of the same name. Focus goes to the first open
  // field while the connection is not ready. The props come last so that a field can override the
  // defaults, as the key does with its password type.
  const text = (name: Exclude<FieldName, 'wire'>, props: ComponentProps<'input'> = {}) => (
    <Input
      id={`${id}-${name}`}
      autoComplete="off"
      spellCheck={false}
      autoFocus={name === first[0] && !isReady}
      data-testid={`llm-${name}`}
      value={draft[name]}
      onChange={(event) => change({ [name]: event.target.value })}
      {...props}
    />
  );
  // All five entries are built on each render, but an input is mounted when its name is in first
  // or more. The address asserts a vendor id, though it is evaluated for presets as well.
  const fields: Record<FieldName, { label: string; control: ReactNode; hint?: string }> = {
    key: {
      label: keyIsOptional ? t('llmTab.apiKeyOptional') : t('llmTab.apiKey'),
      control: text('key', {
        type: 'password',
        placeholder: hasKey ? t('llmTab.apiKeyStored') : t('llmTab.apiKeyPlaceholder'),
      }),
    },
    address: {
      label: t('llmTab.baseUrl'),
      control: text('address', {
        inputMode: 'url',
        className: 'font-mono',
        placeholder: officialBaseUrl(connection.apiVendorId!) ?? 'https://',
      }),
    },
    wire: {
      label: t('llmTab.wire'),
      control: (
        <NativeSelect
          id={`${id}-wire`}
          className="flex-1"
          value={draft.wire}
          onChange={(event) => change({ wire: event.target.value as CustomProviderWire })}
        >
          {CUSTOM_PROVIDER_WIRES.map((wire) => (
            <NativeSelectOption key={wire} value={wire}>
              {WIRE_LABELS[wire]}
            </NativeSelectOption>
          ))}
        </NativeSelect>
      ),
    },
    vertexProject: {
      label: t('llmTab.vertexProject'),
      control: text('vertexProject'),
      hint: t('llmTab.vertexHelp'),
    },
    vertexLocation: {
      label: t('llmTab.vertexLocation'),
      control: text('vertexLocation', { placeholder: 'us-central1' }),
    },
  };
  // Placed beside the last open field: next to the key for most vendors, next to the location for
  // Vertex.
  const submit = (
    <Button type="submit" size="sm" variant={isReady ? 'outline' : 'default'} disabled={busy} data-testid="llm-connect">
      {busy ? t('llmTab.connecting') : isReady ? t('llmTab.reconnect') : t('llmTab.connect')}
    </Button>
  );
  return (
    <form
      className="flex flex-col gap-3"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault();
        void connect().then(onConnected);
      }}
    >
      {first.map((name) => (
        <Field key={name} id={`${id}-${name}`} {...fields[name]} beside={name === first.at(-1) && submit} />
      ))}
      {(more || hasKey) && (
        <div className="flex flex-wrap items-start justify-between gap-2">
          {more && (
            <details className="min-w-0 flex-1">
              <summary className="w-fit rounded-control text-meta text-muted-foreground hover:text-foreground">
                {more === 'key' ? t('llmTab.moreForLocal') : t('llmTab.moreForApi')}
              </summary>
              <div className="pt-2">
                <Field id={`${id}-${more}`} {...fields[more]} />
              </div>
            </details>
          )}
          {hasKey && (
            <Button
              variant="link"
              className="h-auto! px-0! text-meta! font-normal! text-muted-foreground!"
              disabled={busy}
              onClick={() => void removeKey()}
            >
              {t('llmTab.removeKey')}
            </Button>
          )}
        </div>
      )}
      {failure && (
        <p role="alert" className="text-destructive">
          {failure}
        </p>
      )}
    </form>
  );
}

/**
 * The id must be the one given to the control, or the label loses its link to it. Both sides build
 * it as the form's id, a hyphen and the field name.
 */
interface FieldProps {
  /** Of the control. */
  id: string;
  label: string;
  hint?: string;
  control: ReactNode;
  /**
   * Shares the line with the control, and is false for fields that have no button next to them.
   */
  beside?: ReactNode;
}

function Field({ id, label, hint, control, beside }: FieldProps) {
  return (
    <div className="flex flex-col gap-1.5">
      <Label htmlFor={id}>{label}</Label>
      <div className="flex items-center gap-2">
        {control}
        {beside}
      </div>
      {hint && <p className="text-meta text-muted-foreground text-pretty">{hint}</p>}
    </div>
  );
}
