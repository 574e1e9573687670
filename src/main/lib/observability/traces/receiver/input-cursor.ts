import { sha256Hex } from '#main/lib/system/digest.ts';
import { parseJson } from '#shared/json.ts';
import type { Attributes } from '../attributes.ts';
import { tailPreview } from '../input-preview.ts';

const previewBytes = 32 * 1024;
const instructionsKey = 'gen_ai.system_instructions';
const definitionsKey = 'gen_ai.tool.definitions';
const messagesKey = 'gen_ai.input.messages';

export interface InputProjection {
  attributes: Attributes;
  reasons: string[];
  omit: string[];
}

/** Reduces the input of a conversation's model calls to what each call adds to the one before. */
export class ModelInputCursor {
  #messages: readonly string[] = [];
  readonly #unchanging = new Map<string, string>();

  /** Returns undefined if the details hold no list of messages. */
  project(details: Readonly<Attributes>): InputProjection | undefined {
    const messages = parseJson(String(details[messagesKey] ?? ''));
    if (!Array.isArray(messages)) return undefined;
    const digests = messages.map((message) => sha256Hex(JSON.stringify(message)));
    // A shortened or changed history is a new one.
    const isContinued = this.#messages.every((digest, index) => digests[index] === digest);
    const added = isContinued ? messages.slice(this.#messages.length) : messages;
    const isShortened = added.length < messages.length;
    this.#messages = digests;
    const { json, reasons } = tailPreview(added, previewBytes);
    const omit = [instructionsKey, definitionsKey].filter((key) =>
      this.#isKnown(key, details[key]),
    );
    return {
      attributes: { [messagesKey]: json },
      reasons: [...reasons, ...(isShortened ? ['input_prefix_omitted'] : [])],
      omit,
    };
  }

  #isKnown(key: string, value: unknown): boolean {
    const digest = sha256Hex(JSON.stringify(value ?? null));
    const isKnown = this.#unchanging.get(key) === digest;
    this.#unchanging.set(key, digest);
    return isKnown;
  }
}
