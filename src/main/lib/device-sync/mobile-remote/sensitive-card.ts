import type { ProjectionContext } from './frames/projection-context.ts';

const decisions = ['cancel', 'plain', 'encrypt'] as const;

/** What another device shows of the secrets that were found in a message. */
export interface SensitiveCard {
  maskedPreview: string;
  count: number;
  messageId?: string;
  encryptionAvailable?: boolean;
  decision?: (typeof decisions)[number];
  source?: string;
}

export function sensitiveCard(
  card: Readonly<Record<string, unknown>>,
  { redact }: Pick<ProjectionContext, 'redact'>,
): SensitiveCard {
  const { maskedPreview, count, messageId, encryptionAvailable, source } = card;
  const decision = decisions.find((known) => known === card.decision);
  return {
    maskedPreview: typeof maskedPreview === 'string' ? redact.clean(maskedPreview) : '',
    count: typeof count === 'number' ? count : 0,
    ...(typeof messageId === 'string' && { messageId }),
    ...(typeof encryptionAvailable === 'boolean' && { encryptionAvailable }),
    ...(decision && { decision }),
    ...(typeof source === 'string' && { source }),
  };
}
