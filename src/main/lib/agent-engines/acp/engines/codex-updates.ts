import type { AcpUpdate } from '../../events/acp-status-updates.ts';
import { fieldsOf, metadataOf, readEach, textOf } from '../../events/wire-values.ts';
import type { UpdateReader } from '../engine-profiles.ts';

/** Codex names a native tool only when it ends, so the name follows from the kind. */
const toolNamesByKind = new Map<unknown, string>([
  ['execute', 'exec_command'],
  ['edit', 'apply_patch'],
]);

/** Rewrites Codex's updates into the standard form, and finds the errors that it reports as an answer. */
export class CodexUpdateReader implements UpdateReader {
  readonly #commandOutputs = new Map<unknown, string>();
  #errorText: string | undefined;

  get errorText(): string | undefined {
    return this.#errorText;
  }

  read(update: AcpUpdate): AcpUpdate | undefined {
    const { sessionUpdate } = update;
    const status = fieldsOf(fieldsOf(metadataOf(update)?.codex).threadStatus).type;
    if (status === 'systemError') this.#errorText ??= '';
    if (sessionUpdate === 'agent_message_chunk' && this.#errorText !== undefined) {
      this.#errorText += textOf(fieldsOf(update.content).text) ?? '';
      return undefined;
    }
    if (sessionUpdate !== 'tool_call' && sessionUpdate !== 'tool_call_update') return update;
    return {
      ...update,
      ...readToolName(update),
      ...readMcpResult(update),
      ...this.#readOutput(update),
    };
  }

  /** A command's output arrives in pieces, in the metadata. */
  #readOutput(update: AcpUpdate): AcpUpdate {
    const { terminal_output_delta: piece, terminal_exit: exit } = metadataOf(update) ?? {};
    const earlier = this.#commandOutputs.get(update.toolCallId) ?? '';
    const text = earlier + (textOf(fieldsOf(piece).data) ?? '');
    if (piece) this.#commandOutputs.set(update.toolCallId, text);
    if (!exit) return {};
    this.#commandOutputs.delete(update.toolCallId);
    return {
      content: [{ type: 'content', content: { type: 'text', text } }],
      rawOutput: { stdout: text, exitCode: fieldsOf(exit).exit_code },
    };
  }
}

function readToolName(update: AcpUpdate): AcpUpdate {
  const { server, tool, command, arguments: rawInput } = fieldsOf(update.rawInput);
  if (typeof server === 'string' && typeof tool === 'string') {
    return { name: `mcp__${server}__${tool}`, rawInput };
  }
  const kind = command === undefined ? update.kind : 'execute';
  return { name: update.name ?? toolNamesByKind.get(kind) };
}

function readMcpResult(update: AcpUpdate): AcpUpdate {
  const { result, error } = fieldsOf(update.rawOutput);
  if (!result && !error) return {};
  const text = textOf(fieldsOf(error).message);
  const blocks = text ? [{ type: 'text', text }] : fieldsOf(result).content;
  return {
    content: readEach(blocks, (content) => ({ type: 'content', content })),
    rawOutput: result ?? { content: blocks, isError: true },
  };
}
