import { parseJson } from '#shared/json.ts';

/** A message of the bot as people see it now. */
export interface ShownMessage {
  channel: string;
  ts: string;
  /** The message whose thread it is in. */
  thread?: string;
  text: string;
  blocks: Record<string, unknown>[];
  /** The texts of its buttons. */
  buttons: string[];
  files: string[];
}

/** Follows what the bot's successful calls show in the conversations. */
export class ShownMessages {
  readonly all: ShownMessage[] = [];
  readonly #uploads = new Map<string, string>();

  record(method: string, body: Record<string, unknown>, result: Record<string, unknown>): void {
    const ts = textOf(result.ts);
    const channel = textOf(result.channel) || textOf(body.channel_id) || textOf(body.channel);
    const index = this.all.findIndex((it) => it.channel === channel && it.ts === ts);
    const thread = textOf(body.thread_ts);
    const place = { channel, ts, ...(thread && { thread }) };
    switch (method) {
      case 'chat.postMessage':
        this.all.push({ ...place, ...readContent(body), files: [] });
        break;
      case 'chat.update':
        this.all[index] = { ...this.all[index]!, ...readContent(body) };
        break;
      case 'chat.delete':
        this.all.splice(index, 1);
        break;
      case 'files.getUploadURLExternal':
        this.#uploads.set(textOf(result.file_id), textOf(body.filename));
        break;
      case 'files.completeUploadExternal': {
        const ids = (readJson(body.files) as { id: string }[]).map(({ id }) => id);
        const files = ids.map((id) => this.#uploads.get(id)!);
        const text = textOf(body.initial_comment);
        this.all.push({ ...place, ts: ids.join(), text, blocks: [], buttons: [], files });
      }
    }
  }
}

export function readButtons(blocks: Record<string, unknown>[]) {
  return blocks.flatMap(({ elements, block_id: blockId }) =>
    (Array.isArray(elements) ? elements : [])
      .filter((element) => element.type === 'button')
      .map((element) => ({ element, blockId, text: textOf(element.text.text) })),
  );
}

function readContent(body: Record<string, unknown>) {
  const blocks = (readJson(body.blocks) ?? []) as Record<string, unknown>[];
  const sections = blocks.flatMap(({ type, text, elements }) => {
    if (type === 'rich_text') return [readRichText(elements)];
    return type === 'section' ? [textOf((text as { text?: unknown }).text)] : [];
  });
  // Next to blocks, only notifications show the text of the message.
  const text = sections.length > 0 ? sections.join('\n') : textOf(body.text);
  return { text, blocks, buttons: readButtons(blocks).map((button) => button.text) };
}

function readRichText(elements: unknown): string {
  const parts = (elements ?? []) as { text?: unknown; elements?: unknown }[];
  return parts.map((part) => textOf(part.text) + readRichText(part.elements)).join('');
}

/** Slack's client sends lists as JSON within a form. */
function readJson(value: unknown): unknown {
  return typeof value === 'string' ? parseJson(value) : value;
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
