import {
  parseArguments,
  textResult,
  toInputSchema,
} from '#main/lib/host-tools/registry/tool-results.ts';
import type { UtilityTool } from '#main/lib/agent-engines/model-gateway/utility-query.ts';
import { errorMessage } from '#shared/errors.ts';
import type { ReflectionChange } from '#shared/memory/cloud-records.ts';
import { MEMORY_WRITE_TOOL_NAME, type MemoryTarget } from '#shared/memory/memory-records.ts';
import { findStrictRuleRefusal } from '../../store/strict-rules.ts';
import { scanMemoryContent } from '../../store/threat-scan.ts';
import { memoryWriteSchema } from '../../tools/mutation.ts';
import type { CoreRecord } from './cloud-memory-service.ts';

interface DraftEntry {
  record?: CoreRecord;
  scope: MemoryTarget;
  content: string;
  importance?: string;
}

/** A copy of the core on which a model can work. Nothing is sent until it has finished. */
export class CoreDraft {
  readonly #records: readonly CoreRecord[];
  #entries: DraftEntry[];

  constructor(records: readonly CoreRecord[]) {
    this.#records = records;
    this.#entries = records.map((record) => ({
      record,
      scope: record.scope,
      content: record.content,
      importance: record.metadata.importance,
    }));
  }

  entriesOf(target: MemoryTarget): string[] {
    return this.#entries.filter(({ scope }) => scope === target).map(({ content }) => content);
  }

  /** Returns the tool with which the model changes the copy, under the name that it has in turns. */
  createTool(signal?: AbortSignal): UtilityTool {
    return {
      name: MEMORY_WRITE_TOOL_NAME,
      description: 'Adds, replaces or removes one entry of the memory.',
      inputSchema: toInputSchema(memoryWriteSchema),
      execute: (input) => {
        signal?.throwIfAborted();
        let error: string | undefined;
        try {
          error = this.#apply(input);
        } catch (reason) {
          error = errorMessage(reason);
        }
        return textResult(JSON.stringify({ success: error === undefined, error }));
      },
    };
  }

  /** Returns what has to be changed in the cloud. */
  changes(): ReflectionChange[] {
    const kept = new Set(this.#entries.map(({ record }) => record));
    const removed = this.#records
      .filter((record) => !kept.has(record))
      .map(({ id, version }) => ({ action: 'remove' as const, memory_id: id, version }));
    const written = this.#entries.flatMap<ReflectionChange>((entry) => {
      const { record, scope, content, importance } = entry;
      if (record?.content === content && record.metadata.importance === importance) return [];
      const draft = { scope, memory: content, metadata: { importance: importance ?? 'normal' } };
      if (!record) return { ...draft, action: 'add' };
      return { ...draft, action: 'replace', memory_id: record.id, version: record.version };
    });
    return [...removed, ...written];
  }

  /** Returns why the call cannot be carried out, if it cannot. */
  #apply(input: Record<string, unknown>): string | undefined {
    const { action, target, ...rest } = parseArguments(memoryWriteSchema, input);
    if (target === 'daily') return 'Daily notes are not tidied.';
    const content = rest.content?.trim() ?? '';
    if (action !== 'remove') {
      const refusal = content === '' ? 'content is required.' : scanMemoryContent(content);
      if (refusal) return refusal;
    }
    const own = this.#entries.filter(({ scope }) => scope === target);
    const strictRuleRefusal = findStrictRuleRefusal(
      own.map((entry) => ({ text: entry.content, importance: entry.importance })),
      { content, oldText: rest.old_text },
    );
    if (strictRuleRefusal) return strictRuleRefusal;
    if (action === 'add') {
      this.#entries.push({ scope: target, content, importance: rest.importance });
      return undefined;
    }
    const needle = rest.old_text?.trim() ?? '';
    const found = own.filter((entry) => needle !== '' && entry.content.includes(needle));
    const [entry] = found;
    if (!entry || found.length > 1) return `old_text fits ${found.length} entries, not one.`;
    const next = { ...entry, content, importance: rest.importance ?? entry.importance };
    this.#entries = this.#entries.flatMap((each) => {
      if (each !== entry) return [each];
      return action === 'remove' ? [] : [next];
    });
    return undefined;
  }
}
