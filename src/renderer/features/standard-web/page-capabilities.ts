import { openLinkInSidebar } from '#renderer/platform/conversation/mcp-apps/page-client-calls.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { commandRegistry } from '#renderer/platform/workbench/commands.ts';
import {
  installNuvikworkClient,
  type PageClientCapability,
} from '#shared/embedded-apps/page-client.ts';
import { errorMessage } from '#shared/errors.ts';

type Context = Parameters<typeof openLinkInSidebar>[1];

interface Capability extends PageClientCapability {
  /** The type of the older message for the same request. */
  readonly legacyMessage: string;
  readonly execute: (context: Context, ...values: unknown[]) => Promise<void>;
}

/** Returns what the documents of a page may ask of it. */
export function createNuvikworkCapabilities(): Record<string, Capability> {
  return {
    openLinkInSidebar: {
      legacyMessage: '__openUrlInSidebar',
      validate(url) {
        if (typeof url !== 'string' || url.trim() === '') {
          throw new TypeError('Sidebar link URL is required');
        }
      },
      execute: (context, url) => openLinkInSidebar(url as string, context),
    },
  };
}

/** Carries out one call of a document. `isSourceCurrent` returns whether the user still sees that document. */
export async function dispatchNuvikworkCapability(
  name: string,
  values: unknown,
  subChatId: string | undefined,
  isSourceCurrent?: () => boolean,
): Promise<void> {
  const capabilities = createNuvikworkCapabilities();
  if (!Object.hasOwn(capabilities, name)) throw new Error('Unknown nuvikwork capability');
  if (!Array.isArray(values)) throw new TypeError('Invalid nuvikwork arguments');
  const { validate, execute } = capabilities[name]!;
  validate(...(values as unknown[]));
  await execute(
    {
      subChatId,
      allowLocalHttp: false,
      async execute(command, url) {
        if (isSourceCurrent?.() === false) {
          throw new Error('Nuvikwork source is inactive or hidden');
        }
        if (!commandRegistry.has(command)) return undefined;
        await commandRegistry.execute(command, url);
        return { ok: true };
      },
    },
    ...(values as unknown[]),
  );
}

/** Gives the window itself the `nuvikwork` object that its documents have. It acts beside the open conversation. */
export function initializeNuvikworkClient(
  target: Record<PropertyKey, unknown>,
  findSubChat: () => string | undefined,
): void {
  const log = createPageLogger('PageClient');
  const invoke = (name: string, values: readonly unknown[]): Promise<void> => {
    const result = dispatchNuvikworkCapability(name, values, findSubChat());
    result.catch((error: unknown) =>
      log.warn('Failed to execute nuvikwork capability', { error: errorMessage(error) }),
    );
    return result;
  };
  installNuvikworkClient(target, { invoke, dispose() {} }, createNuvikworkCapabilities());
}
