/** The kind of the references by which messages mention a reference kit. */
export const REFERENCE_KIT_MENTION_KIND = 'reference-kit';

/** Returns the token that mentions a kit in a message. */
export function toReferenceKitToken(name: string): string {
  return `@[profile-ref:${REFERENCE_KIT_MENTION_KIND}:${encodeURIComponent(name)}]`;
}
