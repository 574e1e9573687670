import type { FormOwner } from '#main/lib/apps/views/a2ui-owners.ts';
import type { FormMessage } from '#shared/embedded-apps/forms.ts';
import { FORM_PROTOCOL_VERSION, parseA2uiPayload, readFormResource } from './form-messages.ts';

const readTimeoutMs = 30_000;

/** Reads the forms that applications offer as resources, each once. */
export class FormResources {
  readonly #resources = new Map<string, { serverName: string; messages: readonly FormMessage[] }>();

  async read(
    { owner, identity }: FormOwner,
    serverName: string,
    uri: string,
    signal: AbortSignal,
  ): Promise<readonly FormMessage[]> {
    const key = joinKey(serverName, uri, FORM_PROTOCOL_VERSION, JSON.stringify(identity));
    const cached = this.#resources.get(key);
    if (cached) return structuredClone(cached.messages);
    const limit = AbortSignal.any([signal, AbortSignal.timeout(readTimeoutMs)]);
    const messages = parseA2uiPayload(readFormResource(await owner.readResource(uri, limit), uri));
    signal.throwIfAborted();
    this.#resources.set(key, { serverName, messages: structuredClone(messages) });
    return messages;
  }

  /** Forgets what an application has offered. */
  forgetServer(serverName: string): void {
    for (const [key, resource] of this.#resources) {
      if (resource.serverName === serverName) this.#resources.delete(key);
    }
  }
}

/** Joins texts so that different lists never give the same key. */
export function joinKey(...parts: readonly string[]): string {
  return parts.map((part) => `${part.length}:${part}`).join('');
}
