/*
 * Turns a short declaration of a browser tool into the record that the tool executor runs. The
 * input is checked against the schema twice, once to find the scope for the approval and once to
 * execute, and each step gets the parsed value. Errors from both steps go through failure, which
 * puts them behind the fence. The field helpers carry messages without a field name, since parse
 * adds it.
 */
import { z } from 'zod';
import { t } from '../../../i18n/runtime.ts';
import type { ApprovalMemoryScope } from '../../../shared/approval.ts';
import { validateExternalUrl } from '../../../shared/external-url.ts';
import type { ToolExecutionContext, ToolExecutionResult, ToolRecord } from '../../tool-execution/contracts.ts';
import { noteBrowserTool } from '../../tool-execution/decision/browser-calls.ts';
import { CallRefusal } from '../../tool-execution/tool-call.ts';
import type { BrowserToolName } from '../tabs/tool-names.ts';
import { type BrowserToolNeeds, type Caller, callerOf, failure } from './browser-call.ts';

export interface BrowserToolDeclaration<Schema extends z.ZodObject> {
  readonly name: BrowserToolName;
  readonly input: Schema;
  /** It changes nothing on the page or elsewhere. */
  readonly onlyLooks?: boolean;
  /** Under what the call is decided about. */
  readonly scope: (caller: Caller, input: z.infer<Schema>) => ApprovalMemoryScope;
  readonly execute: (input: z.infer<Schema>, context: ToolExecutionContext) => Promise<ToolExecutionResult>;
}

/** What the model is told of a tool or a field. */
export const described = <Field extends z.ZodType>(field: Field, name: string): Field => field.describe(textOf(name));

const textOf = (name: string): string => t(`be_browserTools.${name}`);

/**
 * One message for a wrong type and a wrong form. Given as a tab, "tab-2" passes, while "2" and the
 * number 2 both get the same hint.
 */
const named = (form: RegExp, fault: string) => z.string(fault).regex(form, fault);
export const tabHandle = () => named(/^tab-\d+$/, 'must be a tab id from browser_tabs, like "tab-2"');
export const elementRef = () => named(/^e\d+$/, 'must be a ref from browser_snapshot, like "e12"');
export const webAddress = () =>
  z
    .string()
    .refine((address) => validateExternalUrl(address).ok, 'must be an http or https address without credentials');

/** Whatever goes wrong, the model is answered behind the fence: an error can quote the page. */
export function declareTool<Schema extends z.ZodObject>(
  needs: BrowserToolNeeds,
  { name, input: schema, onlyLooks = false, scope, execute }: BrowserToolDeclaration<Schema>,
): ToolRecord {
  // Joins the path and message of each issue, so a file address in url gives "url must be an http
  // or https address without credentials". Several issues are parted by semicolons.
  const parse = (input: unknown): z.infer<Schema> => {
    const parsed = schema.safeParse(input);
    if (parsed.success) return parsed.data;
    throw new Error(
      parsed.error.issues.map(({ path, message }) => [...path.map(String), message].join(' ')).join('; '),
    );
  };
  return noteBrowserTool({
    name,
    description: textOf(name),
    source: 'builtin',
    version: '1.0.0',
    category: onlyLooks ? 'read' : 'network',
    ...(!onlyLooks && { arbitraryEgress: true }),
    isReadOnly: () => onlyLooks,
    // Describes what the model sends, before any defaults or transforms of the schema.
    toJsonSchema: () => z.toJSONSchema(schema, { io: 'input' }),
    approvalMemoryScope(input, { sessionId }) {
      try {
        // The caller is found first, so a session without a browser hears that rather than a
        // complaint about its input.
        return scope(callerOf(needs, sessionId), parse(input));
      } catch (error) {
        // A scope has to be returned here and not a result, so the fenced text travels in a
        // refusal.
        throw new CallRefusal(failure(error).output);
      }
    },
    async execute(input, context) {
      try {
        return await execute(parse(input), context);
      } catch (error) {
        // A cancelled call is not an answer for the agent, so the error goes on to the executor,
        // whatever it was.
        if (context.abortSignal.aborted) throw error;
        return failure(error);
      }
    },
  });
}
