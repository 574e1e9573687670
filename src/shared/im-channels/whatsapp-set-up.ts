/** The strictest licence among the add-on's packages. The user accepts it before the installation. */
export const WHATSAPP_ADD_ON_LICENCE = 'GPL-3.0';

/** How far linking the user's phone is. */
export interface WhatsAppLoginProgress {
  status: 'waiting_scan' | 'connected' | 'expired' | 'no_active_login' | 'failed';
  /** The code to scan, as an image. */
  qrDataUrl?: string;
  error?: string;
}

/** The WhatsApp client, which is not part of the application. */
export type WhatsAppAddOnState =
  | { state: 'absent'; /** Why the last installation failed. */ error?: string }
  | { state: 'installing'; /** From 0 to 1. */ progress: number }
  | { state: 'installed' };
