import { isRecord } from '../json.ts';

/** The type of the resources with which applications describe forms. */
export const A2UI_MIME_TYPE = 'application/a2ui+json';

const maxUriLength = 8192;

export function isValidA2uiResourceUri(uri: unknown): uri is string {
  if (typeof uri !== 'string' || uri.length > maxUriLength || /[\s?#]/.test(uri)) return false;
  const url = URL.parse(uri);
  if (url?.protocol !== 'a2ui:' || url.username || url.password) return false;
  return url.host !== '' && url.pathname.length > 1;
}

/** Returns the address of the form that a tool's result asks the host to show. */
export function readFormUri(output: unknown): string | undefined {
  const meta = isRecord(output) ? output._meta : undefined;
  const ui = isRecord(meta) ? meta.ui : undefined;
  if (!isRecord(ui) || ui.mimeType !== A2UI_MIME_TYPE) return undefined;
  return isValidA2uiResourceUri(ui.resourceUri) ? ui.resourceUri : undefined;
}

/** One message of the A2UI protocol, which creates, changes or deletes a surface. */
export type FormMessage = Readonly<Record<string, unknown>>;

/** What the user has entered at one place of a surface's data, and has not sent yet. */
export interface FormDraft {
  readonly surfaceId: string;
  /** A JSON Pointer. */
  readonly path: string;
  readonly value: unknown;
}

/** What became of a button that the user has pressed. */
export interface FormOperation {
  readonly requestId: string;
  /** "unknown" means that the application was called, but nobody heard its answer. */
  readonly status: 'pending' | 'unknown' | 'succeeded' | 'failed' | 'verified';
  /** Why it failed. */
  readonly error?: string;
}

export interface FormState {
  readonly draftRevision: number;
  readonly drafts: readonly FormDraft[];
  readonly operations: readonly FormOperation[];
}

/** What a tool call shows, as it is stored with the call's message. */
export interface FormJournal {
  readonly subChatId: string;
  readonly toolCallId: string;
  readonly serverName: string;
  /** What the application was called when it sent the form. */
  readonly appName?: string;
  readonly appOwner: {
    readonly appId: string;
    readonly installationId: string;
    readonly packageRevision: string;
  };
  readonly schemaVersion: number;
  readonly protocolVersion: string;
  readonly resourceDigest: string;
  readonly presentationMessages: readonly FormMessage[];
}

/** A form, and whether the user can work with it now. */
export interface ShownForm extends FormJournal {
  readonly presentationState: FormState;
  readonly interaction: { readonly enabled: boolean; readonly reason?: string };
}

/** A press on one of a form's buttons. */
export interface FormAction {
  readonly requestId: string;
  readonly surfaceId: string;
  readonly sourceComponentId: string;
  /** The application's tool that takes the action. */
  readonly name: string;
  readonly context: Readonly<Record<string, unknown>>;
  /** All data of the surfaces that ask for it with `sendDataModel`. */
  readonly dataModel?: Readonly<Record<string, unknown>>;
}
