import type { ChildProcess } from 'node:child_process';
import { existsSync } from 'node:fs';
import * as z from 'zod';
import { SupervisedProcess } from '#main/lib/system/lifecycle/child-process.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { compileKeywords } from './keywords.ts';
import type { RuleCandidate, RuleResolution, SensitiveAction } from './rule-candidate.ts';
import { cleanupSensitiveRuleFiles, materializeSensitiveRuleFile } from './rule-files.ts';
import type { ScanReply, ScanRequest, ScanResult, ScanText } from './scan-protocol.ts';
import type { SensitiveRules } from './sensitive-rules.ts';

interface Deps {
  rules: SensitiveRules;
  ruleDirectory: string;
  /** The script of the detector program. It runs on our own Node with `nodeArguments`. */
  programPath: string;
  nodeArguments?: string[];
  runProgram: RunProgram;
  now: () => number;
  log: CategoryLogger;
}

const timeoutMs = 10_000;
const idleMs = 5 * 60_000;
const checkSchema = z.object({ ruleCount: z.int().positive(), rulesHash: z.string() });

/** Runs the detector in a child process, which is killed if a scan takes too long. */
export class SensitiveDetectorProcess {
  readonly #deps: Deps;
  readonly #starts = new SingleFlight<'start', void>();
  readonly #replies = new Map<number, (result: ScanResult) => void>();
  #running: { process: SupervisedProcess<ChildProcess>; candidate: RuleCandidate } | undefined;
  #idleTimer: NodeJS.Timeout | undefined;
  #failures = 0;
  #nextAttemptAt = 0;
  #lastId = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Starts the detector, or replaces it if the rules have changed. */
  ready(): Promise<void> {
    const { now, log } = this.#deps;
    return this.#starts.run('start', async () => {
      if (now() < this.#nextAttemptAt) throw new CodedError('detector_backoff');
      try {
        await this.#reconcile();
        this.#failures = 0;
      } catch (cause) {
        log.warn('Sensitive detector start failed', {
          reason: 'start_failed',
          code: errorCode(cause),
        });
        this.#failures += 1;
        this.#nextAttemptAt = now() + backoffDelay(this.#failures, { firstMs: 500, maxMs: 30_000 });
        this.stop();
        throw new CodedError('detector_unavailable', { cause });
      }
    });
  }

  ruleResolution(defaultAction: SensitiveAction): RuleResolution {
    if (!this.#running) throw new CodedError('detector_not_ready');
    return this.#deps.rules.resolveSensitiveRuleResolution(defaultAction, this.#running.candidate);
  }

  /** Proves that the detector reads the rule file as it was written, and returns the file's path. */
  async checkCandidate(
    candidate: RuleCandidate,
    programPath = this.#deps.programPath,
  ): Promise<string> {
    const { ruleDirectory, nodeArguments = [], runProgram } = this.#deps;
    if (!existsSync(programPath)) throw new CodedError('detector_missing');
    const file = await materializeSensitiveRuleFile(candidate, ruleDirectory);
    const args = [...nodeArguments, programPath, '--rules', file, '--check'];
    const { stdout } = await runProgram(process.execPath, args, {
      timeout: timeoutMs,
      maxOutput: 65_536,
    });
    const answer = checkSchema.safeParse(parseJson(stdout)).data;
    if (answer?.ruleCount === candidate.count && answer.rulesHash === candidate.detectorHash)
      return file;
    // A damaged file would otherwise be reused for ever.
    await cleanupSensitiveRuleFiles([], ruleDirectory);
    throw new CodedError('rules_integrity');
  }

  /** Returns false if no rule can match. Most texts hold no keyword, and need no detector. */
  mayMatch(texts: readonly ScanText[]): boolean {
    const { rules } = this.#deps.rules.getUsableCandidate().document;
    if (rules.some(({ keywords }) => !keywords?.length)) return texts.length > 0;
    const keywords = compileKeywords(rules.flatMap((rule) => rule.keywords ?? []));
    return texts.some(({ text }) => text.search(keywords) >= 0);
  }

  /** Scans with the running detector. The result is incomplete if it stops or runs out of time. */
  scan(texts: readonly ScanText[]): Promise<ScanResult> {
    const child = this.#running?.process.child;
    if (!child) throw new CodedError('detector_not_ready');
    const id = ++this.#lastId;
    this.#idleTimer?.refresh();
    return new Promise((resolve) => {
      const timer = setTimeout(() => this.stop(), timeoutMs);
      this.#replies.set(id, (result) => {
        clearTimeout(timer);
        this.#replies.delete(id);
        resolve(result);
      });
      child.send({ id, texts } satisfies ScanRequest);
    });
  }

  stop(): void {
    clearTimeout(this.#idleTimer);
    this.#running?.process.kill();
    this.#running = undefined;
    for (const reply of this.#replies.values()) reply({ complete: false, findings: [] });
  }

  async #reconcile(): Promise<void> {
    const { rules, ruleDirectory, programPath, nodeArguments = [] } = this.#deps;
    const candidate = rules.getUsableCandidate();
    if (this.#running?.candidate.detectorHash === candidate.detectorHash) {
      this.#running.candidate = candidate;
      return;
    }
    const file = await this.checkCandidate(candidate);
    await cleanupSensitiveRuleFiles([candidate.detectorHash], ruleDirectory);
    this.stop();
    const args = [...nodeArguments, programPath, '--rules', file];
    const detector = new SupervisedProcess<ChildProcess>(process.execPath, args, {
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      serialization: 'advanced',
    });
    const onEnd = (): void => {
      if (this.#running?.process === detector) this.stop();
    };
    void detector.exited.then(onEnd);
    // A request that cannot be sent fails here.
    detector.child.on('error', onEnd);
    detector.child.on('message', ({ id, ...result }: ScanReply) => this.#replies.get(id)?.(result));
    this.#running = { process: detector, candidate };
    this.#idleTimer = setTimeout(() => this.stop(), idleMs);
  }
}
