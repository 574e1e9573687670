/** What a document is bound to. It is frozen, and another conversation makes another one. */
export interface ViewBinding {
  readonly appId: string;
  readonly viewId: string;
  readonly documentId: string;
  /** The conversation beside the view. Both ids are present, or neither. */
  readonly chatId?: string;
  readonly subChatId?: string;
  /** Mark a conversation that this computer does not hold, which has no ids here. At most one is set. */
  readonly cloud?: true;
  readonly cloudDraft?: true;
  readonly remote?: true;
  readonly origin?: string;
  /** Names the view's material in the composer. It outlasts the document. */
  readonly materialViewKey?: string;
  readonly materialResourceKey?: string;
}

/** The page of material that a request concerns. */
export interface InputMaterialPage {
  readonly pageId: string;
  readonly pageGeneration: number;
}

/** Under which circumstances a document has made a request. */
export interface ViewRequest {
  readonly binding: ViewBinding;
  readonly signal: AbortSignal;
  readonly inputMaterialPage?: InputMaterialPage;
}

export interface ViewContext extends ViewRequest {
  /** Throws once the request may no longer have an effect. */
  readonly assertCurrent: () => void;
}

/**
 * Returns a digest that tells apart what a view has in different conversations. Leave the document's id out for anything
 * that has to outlast a reload.
 */
export async function digestStandardAppBinding(
  prefix: string,
  binding: Omit<ViewBinding, 'documentId'> & { documentId?: string },
): Promise<string> {
  const { chatId, subChatId, appId, origin, materialViewKey, materialResourceKey } = binding;
  const { viewId, documentId } = binding;
  const fields = [
    prefix,
    chatId,
    subChatId ?? null,
    appId,
    origin,
    materialViewKey ?? null,
    typeof materialResourceKey === 'string' ? materialResourceKey : null,
    viewId ?? null,
    documentId ?? null,
  ];
  const bytes = new TextEncoder().encode(JSON.stringify(fields));
  const digest = await crypto.subtle.digest('SHA-256', bytes);
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
