import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import type { CommandOutput } from '#platform/agent-sdk/tools/bash.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorName } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { looksTabular } from './output-text.ts';
import {
  buildShellOutputSummaryPrompt,
  prepareShellOutputSummary,
  summaryThreshold,
  withHeader,
} from './prepare-summary.ts';

export interface SummaryQuery {
  subChatId: string;
  toolUseId: string;
  systemPrompt: string;
  prompt: string;
  signal: AbortSignal;
}

interface Deps {
  isEnabled: () => boolean;
  /** Returns the auxiliary model's answer, or an empty string if there is no such model. */
  ask: (query: SummaryQuery) => Promise<string>;
  log: CategoryLogger;
}

const systemPrompt =
  'You summarise the output of a shell command for the agent that ran it. In at most 300 words, say what ' +
  'happened. Quote errors, warnings, totals, paths and final results exactly. Add nothing that the output does not say.';

/** Replaces long command output by a summary, or by its head and tail if no summary comes. */
export class ShellSummaries {
  readonly #deps: Deps;
  readonly #flights = new SingleFlight<string, string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns undefined for output that the agent reads as it is. Throws only if the call is aborted. */
  async condense(subChatId: string, call: CommandOutput): Promise<string | undefined> {
    const { command, output, exitCode, toolUseId, signal } = call;
    if (output.length <= summaryThreshold || !this.#deps.isEnabled()) return undefined;
    const prepared = prepareShellOutputSummary({ stdout: output, exitCode });
    const { evidence, structuredOutput, fallbackText } = prepared;
    if (evidence.binaryDetected) return fallbackText;
    if (structuredOutput) return structuredOutput;
    // A model that does not know the question could only describe the columns.
    if (looksTabular(output)) return fallbackText;
    const prompt = buildShellOutputSummaryPrompt(prepared, command);
    try {
      const query = { subChatId, toolUseId, systemPrompt, prompt, signal };
      const summary = (await this.queryShellSummarySingleFlight(query)).trim();
      return summary ? withHeader('summary', evidence, summary) : fallbackText;
    } catch (error) {
      signal.throwIfAborted();
      this.#deps.log.warn('Failed to summarise shell output', { error: errorName(error) });
      return fallbackText;
    }
  }

  /** Identical requests share one query, which the first request's signal governs. */
  queryShellSummarySingleFlight(query: SummaryQuery): Promise<string> {
    const key = canonicalJsonDigest([query.subChatId, query.toolUseId, query.prompt]);
    return this.#flights.run(key, () => this.#deps.ask(query));
  }
}
