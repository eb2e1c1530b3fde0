/*
 * Carries a call to a judge outside the host and brings back its verdict. The constructor settles
 * the transport once; judge then writes the request as versioned JSON and sends it over HTTP or to
 * a command. Both ways end in parseJudgeAnswer, so the same rules hold for their answers.
 */
import type { JudgeStage } from '../../../shared/permission-judge-settings.ts';
import type { HostFetch } from '../../composition/host-services.ts';
import { JudgeSettingsError, parseExternalTransport } from '../settings/judge-stage.ts';
import { JUDGE_PROTOCOL_VERSION, parseJudgeAnswer } from './judge-answer.ts';
import { judgeRequestRecord } from './judge-request-record.ts';
import { type Judge, type JudgeRequest, JudgeStageError, type JudgeVerdict } from './judge.ts';
import { postJudgeRequest } from './post-judge-request.ts';
import { runJudgeCommand } from './run-judge-command.ts';

type Transport = NonNullable<JudgeStage['external']>;

/** A program or a service of the user's own that judges calls. */
export class ExternalJudge implements Judge {
  readonly id: string;
  readonly version: string;
  readonly #transport: Transport;
  readonly #fetch: HostFetch | undefined;

  constructor(settings: Transport, fetch: HostFetch | undefined, id = 'external') {
    this.#transport = checked(settings);
    // Checked here so that #ask may rely on fetch being there for a url.
    if ('url' in this.#transport && !fetch) {
      throw new Error('ExternalJudge: url transport requires a fetch implementation');
    }
    this.id = id;
    // Gives 1:url or 1:command, so the audit record tells which transport was used.
    this.version = `${JUDGE_PROTOCOL_VERSION}:${'url' in this.#transport ? 'url' : 'command'}`;
    this.#fetch = fetch;
  }

  async judge(request: JudgeRequest, signal: AbortSignal): Promise<JudgeVerdict> {
    const { record, isCut } = judgeRequestRecord(request);
    const verdict = await this.#ask(JSON.stringify({ version: JUDGE_PROTOCOL_VERSION, request: record }), signal);
    // An ask or a deny stands even on a cut record, as neither lets the call pass.
    if (!isCut || verdict.decision !== 'allow') return verdict;
    return { ...verdict, decision: 'ask', rationale: `The judge saw only a part of the call: ${verdict.rationale}` };
  }

  async #ask(request: string, signal: AbortSignal): Promise<JudgeVerdict> {
    const transport = this.#transport;
    if ('url' in transport) {
      return parseJudgeAnswer((await postJudgeRequest(this.#fetch!, transport.url, request, signal)).trim());
    }
    const { stdout, stderr } = await runJudgeCommand(transport.command, transport.env ?? [], request, signal);
    const diagnostics = stderr === '' ? undefined : { stderr };
    try {
      return { ...parseJudgeAnswer(stdout.trim()), ...(diagnostics && { diagnostics }) };
    } catch (error) {
      // An answer that can't be parsed is reported together with what the program wrote to stderr,
      // which may tell why. Without such text, or for an error of another class, the first error
      // goes on unchanged.
      if (!(error instanceof JudgeStageError) || !diagnostics) throw error;
      throw new JudgeStageError(error.kind, error.message, diagnostics);
    }
  }
}

function checked(settings: Transport): Transport {
  const { command, url } = settings as { command?: unknown; url?: unknown };
  // True both when the two are given and when neither is.
  if ((command === undefined) === (url === undefined)) {
    throw new Error('ExternalJudge requires exactly one of command or url');
  }
  try {
    return parseExternalTransport(settings);
  } catch (error) {
    if (error instanceof JudgeSettingsError) throw new Error(`ExternalJudge: ${error.message}`, { cause: error });
    throw error;
  }
}
