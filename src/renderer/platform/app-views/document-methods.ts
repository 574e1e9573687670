import { APP_VIEW_METHODS } from '#shared/apps/views.ts';
import { annotationOperations } from '#shared/embedded-apps/annotation-messages.ts';
import { assertAnnotationMessageSupported } from '#shared/embedded-apps/annotation-rules.ts';
import {
  ADD_ATTACHMENT_METHOD,
  ANNOTATIONS_EXTENSION,
  NAVIGATE_METHOD,
  PREFILL_METHOD,
} from '#shared/embedded-apps/protocol.ts';
import { isRecord } from '#shared/json.ts';
import { agentEventHostCapabilities } from '../embedded-apps/agent-events/bind-agent-event-source.ts';
import type { AppHostConnection } from '../embedded-apps/app-connection/app-host-connection.ts';
import type { HostCapabilities } from '../embedded-apps/app-connection/capabilities.ts';
import type { MethodCodec } from '../embedded-apps/connection/types.ts';
import type { AuthorizationCodeOwner } from './authorization-code.ts';
import type { ViewModelContext } from './conversation-product.ts';
import type { StandardAppDocumentHost } from './document-host.ts';
import type {
  AttachmentContent,
  CapabilityCall,
  DocumentOwners,
  PrefillMode,
} from './document-owners.ts';
import { toViewError, viewError } from './errors.ts';
import { standardAppText } from './input-content.ts';

const CAPABILITY_METHOD = 'nuvikwork/app-view/v1/capability';

export const REFERENCE_METHODS = {
  snapshot: 'nuvikwork/app-view-references/v1/snapshot',
  update: 'nuvikwork/app-view-references/v1/update',
  remove: 'nuvikwork/app-view-references/v1/remove',
  /** Page to view: the snapshot has changed. */
  changed: 'nuvikwork/app-view-references/v1/changed',
  /** Page to view: the user wants to see where a reference comes from. */
  activate: 'nuvikwork/app-view-references/v1/activate',
} as const;

type ServedAnnotationOperation = 'snapshot' | 'update' | 'remove' | 'activation-registration';

const maxAnnotationMessageBytes = 2 ** 20;

/** Returns what the page tells a document about the functions that it offers. */
export function capabilitiesOf(owners: DocumentOwners): HostCapabilities {
  const { prefill, addAttachment, sendMessage, replaceModelContext, clearModelContext } = owners;
  const annotations = {
    representation: { version: 1 },
    receive: { maxMessageBytes: maxAnnotationMessageBytes },
  };
  return {
    ...(owners.openLink && { openLinks: {} }),
    ...(sendMessage && { message: { text: {} } }),
    ...(replaceModelContext &&
      clearModelContext && { updateModelContext: { text: {}, structuredContent: {} } }),
    ...((prefill ?? addAttachment) && {
      input: { ...(prefill && { prefill: {} }), ...(addAttachment && { addAttachment: {} }) },
    }),
    ...((owners.annotations ?? owners.agentEvents) && {
      experimental: {
        ...(owners.annotations && { [ANNOTATIONS_EXTENSION]: annotations }),
        ...(owners.agentEvents && agentEventHostCapabilities()),
      },
    }),
  };
}

const checkRecord = async (value: unknown) =>
  isRecord(value) ? ({ valid: true, value } as const) : ({ valid: false } as const);
const anyRecord: MethodCodec = { params: checkRecord, result: checkRecord };

function annotationCodec(operation: keyof typeof annotationOperations): MethodCodec {
  const { params, result } = annotationOperations[operation];
  const check = (schema: typeof params | typeof result) => async (value: unknown) => {
    const checked = schema.safeParse(value);
    return checked.success
      ? ({ valid: true, value: checked.data } as const)
      : ({ valid: false } as const);
  };
  return { params: check(params), result: check(result) };
}

interface Deps {
  readonly bridge: AppHostConnection;
  readonly owners: DocumentOwners;
  readonly authorizationCode: AuthorizationCodeOwner | undefined;
}

type Handler<Params> = (params: Params, signal: AbortSignal) => Promise<object | void>;

/** Installs the methods that a document may call. */
export function serveDocument(host: StandardAppDocumentHost, deps: Deps): void {
  const { bridge, authorizationCode } = deps;
  const serve = <Params>(method: string, handler: Handler<Params>): void =>
    bridge.setHandler(method, async (params, { signal }) => {
      try {
        return (await handler(params as Params, signal)) ?? {};
      } catch (error) {
        throw toViewError(error);
      }
    });
  const extend = <Params>(
    method: string,
    handler: Handler<Params>,
    codec: MethodCodec = anyRecord,
  ): void => {
    bridge.registerExtensionMethod(method, codec);
    serve(method, handler);
  };
  const { event, progress, state, checkBeforeClose, fileHeaderAction } = APP_VIEW_METHODS;
  const told = [event, progress, state, checkBeforeClose, fileHeaderAction, NAVIGATE_METHOD];
  for (const method of told) {
    bridge.registerExtensionMethod(method, anyRecord);
  }
  serve('ping', async () => undefined);
  serveApplication(extend, deps.owners);
  serveComposer(serve, host, deps.owners);
  serveReferences(extend, host, deps);
  serveAnnotations(extend, host, deps);
  if (!authorizationCode) return;
  extend<{ appId?: unknown }>(APP_VIEW_METHODS.authorizationCode, async ({ appId }, signal) => {
    const context = host.contextFor(signal);
    if (!authorizationCode.authorize(context)) {
      throw viewError('TARGET_INVALID', 'Standard App Document is no longer current');
    }
    return { code: await authorizationCode.issue(appId, context) };
  });
}

type Serve = <Params>(method: string, handler: Handler<Params>, codec?: MethodCodec) => void;

function serveApplication(
  extend: Serve,
  { invokeCommand, invokeCapability, present, setFileHeader }: DocumentOwners,
): void {
  extend(APP_VIEW_METHODS.present, async (presentation) => present?.(presentation));
  if (setFileHeader) {
    extend<Record<string, unknown>>(APP_VIEW_METHODS.fileHeader, async (header) => {
      if (!setFileHeader(header)) throw viewError('INVALID_INPUT', 'Invalid file header');
    });
  }
  if (invokeCommand) {
    extend<Record<string, unknown>>(APP_VIEW_METHODS.invoke, async (call, signal) => {
      const { callId, command, input } = call;
      if (typeof callId !== 'string' || typeof command !== 'string') {
        throw viewError('INVALID_INPUT', 'Invalid command call');
      }
      return { value: await invokeCommand({ callId, operation: command, input }, signal) };
    });
  }
  if (invokeCapability) {
    extend<CapabilityCall>(CAPABILITY_METHOD, async (call, signal) => {
      const { callId, capability, operation } = call;
      if ([callId, capability, operation].some((name) => typeof name !== 'string')) {
        throw viewError('INVALID_INPUT', 'Invalid capability call');
      }
      return { value: await invokeCapability(call, signal) };
    });
  }
}

function serveComposer(serve: Serve, host: StandardAppDocumentHost, owners: DocumentOwners): void {
  const { prefill, addAttachment, sendMessage, openLink } = owners;
  const { replaceModelContext, clearModelContext } = owners;
  if (prefill) {
    serve<{ text: string; mode: PrefillMode }>(PREFILL_METHOD, ({ text, mode }, signal) =>
      host.run('input.prefill', signal, (context) =>
        prefill(standardAppText([{ type: 'text', text }]), mode, context),
      ),
    );
  }
  if (addAttachment) {
    serve<{ content: AttachmentContent[] }>(ADD_ATTACHMENT_METHOD, ({ content }, signal) =>
      host.run('input.addAttachment', signal, (context) => addAttachment(content, context)),
    );
  }
  if (sendMessage) {
    serve<{ content: AttachmentContent[] }>('ui/message', ({ content }, signal) =>
      host.run('message', signal, (context) => sendMessage(standardAppText(content), context)),
    );
  }
  if (replaceModelContext && clearModelContext) {
    serve<ViewModelContext>('ui/update-model-context', (value, signal) =>
      replaceModelContext(value, host.contextFor(signal)),
    );
  }
  if (openLink) {
    serve<{ url: string }>('ui/open-link', ({ url }, signal) =>
      host.run('open-link', signal, async (context) =>
        (await openLink(url, context)) ? {} : { isError: true },
      ),
    );
  }
}

function serveReferences(extend: Serve, host: StandardAppDocumentHost, deps: Deps): void {
  const { references } = deps.owners;
  if (!references) return;
  const prefix = 'internal.ui.input.references.';
  extend(REFERENCE_METHODS.snapshot, (_params, signal) =>
    host.run(
      `${prefix}snapshot`,
      signal,
      async (context) => {
        await host.ensureReferenceSource();
        return references.snapshot(context);
      },
      { isBackground: true },
    ),
  );
  extend(REFERENCE_METHODS.update, (input, signal) =>
    host.run(`${prefix}update`, signal, async (context) => {
      await host.ensureReferenceSource();
      return references.update(input, context);
    }),
  );
  extend(REFERENCE_METHODS.remove, (input, signal) => host.removeReference(input, signal));
  for (const method of [REFERENCE_METHODS.changed, REFERENCE_METHODS.activate]) {
    deps.bridge.registerExtensionMethod(method, anyRecord);
  }
}

function serveAnnotations(extend: Serve, host: StandardAppDocumentHost, deps: Deps): void {
  const { annotations } = deps.owners;
  if (!annotations) return;
  const { bridge } = deps;
  const serve = <Params>(operation: ServedAnnotationOperation, handler: Handler<Params>): void =>
    extend<Params>(
      `${ANNOTATIONS_EXTENSION}/${operation}`,
      async (params, signal) => {
        assertAnnotationMessageSupported(bridge, operation, 'params', params);
        const result = await handler(params, signal);
        assertAnnotationMessageSupported(bridge, operation, 'result', result);
        return result;
      },
      annotationCodec(operation),
    );
  const permission = 'input.addAttachment';
  serve('snapshot', (_params, signal) =>
    host.run(
      permission,
      signal,
      async (context) => {
        await host.ensureAnnotationSource();
        return annotations.snapshot(context);
      },
      { isBackground: true },
    ),
  );
  serve<Parameters<typeof annotations.update>[0]>('update', (change, signal) =>
    host.run(permission, signal, (context) => annotations.update(change, context)),
  );
  serve<Parameters<typeof annotations.remove>[0]>('remove', (target, signal) =>
    host.run(permission, signal, (context) => annotations.remove(target, context)),
  );
  serve<{ registrationVersion: number; enabled: boolean }>(
    'activation-registration',
    ({ registrationVersion, enabled }, signal) =>
      host.run(
        'internal.ui.input.annotations.onactivate',
        signal,
        async () => {
          await host.ensureAnnotationSource();
          host.registerActivation(registrationVersion, enabled);
        },
        { isBackground: true },
      ),
  );
  for (const operation of ['changed', 'activate'] as const) {
    bridge.registerExtensionMethod(
      `${ANNOTATIONS_EXTENSION}/${operation}`,
      annotationCodec(operation),
    );
  }
}
