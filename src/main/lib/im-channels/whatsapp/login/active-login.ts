import type { WhatsAppLogin } from './whatsapp-login.ts';

/** What links accounts, once it was needed. It is known here without loading its code. */
export const activeLogin: {
  current?: Pick<WhatsAppLogin, 'cancelWhatsAppLogin' | 'takeEarlyMessages'>;
} = {};
