import { fieldsOf } from '#main/lib/agent-engines/events/wire-values.ts';
import { type CloudEvent, decodeCloudRecords } from '../records/decode-records.ts';

/** A shell command of the agent that has succeeded. */
export interface ObservedCommand {
  text: string;
  output: string;
}

/** Finds the shell commands that end while the session is followed. Those of its history are old. */
export class CloudCliCommandObserver {
  readonly #texts = new Map<string, string>();
  readonly #onCommand: (command: ObservedCommand) => void;

  constructor(onCommand: (command: ObservedCommand) => void) {
    this.#onCommand = onCommand;
  }

  observe(event: CloudEvent & { source?: unknown }): void {
    const [record] = decodeCloudRecords([event]);
    if (record?.kind !== 'tool') return;
    const { toolCallId, input, status, output } = record.call;
    const { command } = fieldsOf(input);
    if (typeof command === 'string') this.#texts.set(toolCallId, command);
    if (status !== 'completed' && status !== 'failed') return;
    const text = this.#texts.get(toolCallId);
    this.#texts.delete(toolCallId);
    const isNew = event.source === 'ws_live' && status === 'completed';
    if (isNew && text !== undefined && output !== undefined) this.#onCommand({ text, output });
  }
}
