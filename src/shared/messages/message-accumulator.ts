import type { CompactionPart, ToolPart } from './assistant-parts.ts';
import { foldCompaction } from './fold-compaction.ts';
import { foldToolPart, openToolPart, type ToolPartEvent } from './fold-tool-part.ts';
import type { TextContentBlock, TextPart } from './inline-parts.ts';
import { describeChange, type MessagePatch } from './message-patch.ts';
import type { MessageMetadata } from './message.ts';
import type { MessagePart } from './parts.ts';
import type { SessionEvent, SessionEventOf } from './session-events.ts';

/** The state of a streaming message, for a reader that joins mid-turn. */
export interface MessagePartsSnapshot {
  type: 'message-parts-snapshot';
  parts: readonly MessagePart[];
  /** The streaming text, which becomes a part when its block ends. */
  currentTextAcc: string;
  messageMetadata: MessageMetadata;
}

/**
 * Folds the events of a turn into its assistant message. The main process and the pages run the same
 * code, so that both see the same message.
 *
 * Parts and their list are replaced and never changed. A snapshot therefore costs nothing, and a page can
 * tell by identity what to draw again.
 */
export class MessagePartProjectionAccumulator {
  #parts: readonly MessagePart[];
  #currentTextAcc: string;
  #currentTextId: string | undefined;
  #currentTextContentBlocks: TextContentBlock[] = [];
  #metadata: MessageMetadata;

  constructor(start?: MessagePartsSnapshot) {
    this.#parts = start?.parts ?? [];
    this.#currentTextAcc = start?.currentTextAcc ?? '';
    this.#metadata = start?.messageMetadata ?? {};
  }

  getPartsSnapshot(): readonly MessagePart[] {
    return this.#parts;
  }

  /** Returns the parts, with the streaming text as the last one. */
  getProjectedPartsSnapshot(): readonly MessagePart[] {
    return hasContent(this.#currentTextAcc) ? [...this.#parts, this.#currentText()] : this.#parts;
  }

  getCurrentTextAcc(): string {
    return this.#currentTextAcc;
  }

  getMetadata(): MessageMetadata {
    return this.#metadata;
  }

  /** Applies an event and returns the change, for readers that keep a copy of the message. */
  applyWithPatch(event: SessionEvent): MessagePatch | null {
    const parts = this.#parts;
    const currentTextAcc = this.#currentTextAcc;
    this.apply(event);
    const operations = describeChange(parts, this.#parts);
    if (this.#currentTextAcc !== currentTextAcc) {
      operations.push({ type: 'set-current-text', currentTextAcc: this.#currentTextAcc });
    }
    if (event.type === 'message-metadata') {
      operations.push({ type: 'merge-metadata', messageMetadata: event.messageMetadata });
    }
    return operations.length > 0 ? { operations } : null;
  }

  apply(event: SessionEvent): void {
    switch (event.type) {
      case 'text-delta':
        return this.#addText(event);
      case 'text-end':
        // A reader that joined mid-text learns the block's id only now.
        this.#currentTextId ??= event.id;
        return this.flushText();
      case 'finish':
        this.flushText();
        return this.#endOpenCalls();
      case 'reasoning':
        return this.#openTool({ ...event, toolName: 'Thinking' }, { input: { text: event.text } });
      case 'tool-input-start':
        return this.#openTool(
          event,
          event.toolMetadata ? { toolMetadata: event.toolMetadata } : undefined,
        );
      case 'tool-input-available':
        this.#openTool(event);
        return this.#foldTool(event.toolCallId, event);
      case 'reasoning-delta':
      case 'tool-input-delta':
      case 'tool-output-available':
      case 'tool-output-error':
      case 'tool-call-metadata-updated':
      case 'tool-diff-available':
      case 'tool-terminal-available':
      case 'tool-image-available':
        return this.#foldTool(event.toolCallId, event);
      case 'ask-user-question-result':
      case 'permission-result':
        return this.#foldTool(event.toolUseId, event);
      case 'message-part-updated':
        return this.#put(event.part, (part) => 'id' in part && part.id === event.part.id);
      case 'message-part-removed':
        this.#parts = this.#parts.filter((part) => !('id' in part && part.id === event.partId));
        return;
      case 'child-run-updated': {
        const { childRun } = event;
        return this.#put(
          { type: 'child-run', childRun },
          (part) => part.type === 'child-run' && part.childRun.id === childRun.id,
        );
      }
      case 'artifact-available':
        return this.#put(
          { type: 'artifact', state: 'output-available', ...event.artifact },
          (part) => part.type === 'artifact' && part.artifactId === event.artifact.artifactId,
        );
      case 'artifact-link-available':
        return this.#put(
          {
            ...event,
            type: 'artifact-link',
            sourceToolCallId: event.eventData._meta.tool_call_id,
            state: 'output-available',
          },
          (part) => part.type === 'artifact-link' && part.artifactId === event.artifactId,
        );
      case 'system-Compact':
        return this.#applyCompact(event.toolCallId, event.state);
      case 'context-compaction-updated':
      case 'context-compaction-summary-available': {
        const part = this.#findCompaction(event.compactionId) ?? newCompaction(event.compactionId);
        return this.#putCompaction(foldCompaction(part, event));
      }
      case 'message-metadata':
        this.#metadata = { ...this.#metadata, ...event.messageMetadata };
        return;
      case 'error':
      case 'auth-error':
      case 'api-error':
        this.flushText();
        return this.#append(event);
      case 'text-start':
      case 'context-compact-result':
        return;
    }
  }

  /** Turns the streaming text into a part. Blank text is kept as the start of the next one instead. */
  flushText(): void {
    if (hasContent(this.#currentTextAcc)) {
      this.#append(this.#currentText());
      this.#currentTextAcc = '';
    }
    this.#currentTextId = undefined;
    this.#currentTextContentBlocks = [];
  }

  #addText(event: SessionEventOf<'text-delta'>): void {
    if (this.#currentTextId !== undefined && this.#currentTextId !== event.id) this.flushText();
    this.#currentTextId = event.id;
    this.#currentTextAcc += event.delta;
    if (event.contentBlock) this.#currentTextContentBlocks.push(event.contentBlock);
  }

  #currentText(): TextPart {
    const blocks = this.#currentTextContentBlocks;
    return {
      type: 'text',
      ...(this.#currentTextId !== undefined && { id: this.#currentTextId }),
      text: this.#currentTextAcc,
      ...(blocks.length > 0 && { textContentBlocks: [...blocks] }),
    };
  }

  #openTool(call: Parameters<typeof openToolPart>[0], fields?: Partial<ToolPart>): void {
    if (this.#findTool(call.toolCallId) >= 0) return;
    // A sub-agent's call runs beside the main agent's text and does not end it.
    if (call.parentToolUseId === null) this.flushText();
    this.#append({ ...openToolPart(call), ...fields });
  }

  #foldTool(toolCallId: string, event: ToolPartEvent): void {
    const index = this.#findTool(toolCallId);
    const part = this.#parts[index];
    if (part && isToolPart(part)) this.#parts = this.#parts.with(index, foldToolPart(part, event));
  }

  /** Marks unfinished calls as ended, because no result will arrive. */
  #endOpenCalls(): void {
    const isOpen = (part: MessagePart): part is ToolPart =>
      isToolPart(part) && part.state.startsWith('input-');
    if (!this.#parts.some(isOpen)) return;
    this.#parts = this.#parts.map((part) => (isOpen(part) ? { ...part, state: 'call' } : part));
  }

  #findTool(toolCallId: string): number {
    return this.#parts.findLastIndex((part) => isToolPart(part) && part.toolCallId === toolCallId);
  }

  #applyCompact(toolCallId: string, state: SessionEventOf<'system-Compact'>['state']): void {
    const part = this.#findCompaction(toolCallId) ?? newCompaction(toolCallId);
    if (state !== 'input-streaming') return this.#putCompaction({ ...part, state });
    this.flushText();
    this.#parts = this.#parts.filter(
      (other) =>
        other.type !== 'system-Compact' ||
        other.state !== 'output-available' ||
        other.toolCallId === toolCallId,
    );
    this.#putCompaction({ ...part, state: 'call' });
  }

  #findCompaction(id: string): CompactionPart | undefined {
    return this.#parts.find(
      (part): part is CompactionPart => part.type === 'system-Compact' && part.toolCallId === id,
    );
  }

  #putCompaction(part: CompactionPart): void {
    this.#put(
      part,
      (other) => other.type === 'system-Compact' && other.toolCallId === part.toolCallId,
    );
  }

  #put(part: MessagePart, isSame: (other: MessagePart) => boolean): void {
    const index = this.#parts.findIndex(isSame);
    if (index < 0) this.#append(part);
    else this.#parts = this.#parts.with(index, part);
  }

  #append(part: MessagePart): void {
    this.#parts = [...this.#parts, part];
  }
}

export function isToolPart(part: MessagePart): part is ToolPart {
  return part.type.startsWith('tool-');
}

function newCompaction(toolCallId: string): CompactionPart {
  return { type: 'system-Compact', toolCallId, state: 'call' };
}

function hasContent(text: string): boolean {
  return /\S/.test(text);
}
