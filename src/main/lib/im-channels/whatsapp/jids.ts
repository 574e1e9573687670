/** The parts of an address such as "4915112345:2@s.whatsapp.net". */
interface JidParts {
  user: string;
  device: number;
  server: string;
}

const phoneServer = 's.whatsapp.net';

/** Returns undefined if the text is not the address of a user, a group or another conversation. */
export function parseJid(jid: string | null | undefined): JidParts | undefined {
  const [, user, device = '0', server] =
    /^([^@:_]+)(?:_\d+)?(?::(\d+))?@([^@]+)$/.exec(jid ?? '') ?? [];
  return user && server ? { user, device: Number(device), server } : undefined;
}

/** Returns the address without the device, or undefined if it is not valid. */
export function normalizeJid(jid: string | null | undefined): string | undefined {
  const parts = parseJid(jid);
  return parts && `${parts.user}@${parts.server === 'c.us' ? phoneServer : parts.server}`;
}

export function isGroupJid(jid: string): boolean {
  return jid.endsWith('@g.us');
}

/** Returns whether the address holds a phone number. */
export function isPhoneJid(jid: string): boolean {
  return ['c.us', 'hosted', phoneServer].includes(parseJid(jid)?.server ?? '');
}

/** Returns whether the address holds one of the ids that hide the phone number. */
export function isLidJid(jid: string): boolean {
  return ['lid', 'hosted.lid'].includes(parseJid(jid)?.server ?? '');
}

export function toPhoneJid(phoneDigits: string): string {
  return `${phoneDigits}@${phoneServer}`;
}

/** Returns the phone number as "+4915112345", or undefined if the address holds none. */
export function toE164(jid: string | null | undefined): string | undefined {
  const parts = parseJid(jid);
  if (!parts || !isPhoneJid(jid!)) return undefined;
  return normalizeE164(parts.user);
}

/** Returns undefined if the text holds no digits. */
export function normalizeE164(phone: string): string | undefined {
  const digits = phone.replaceAll(/\D/g, '');
  return digits ? `+${digits}` : undefined;
}

/** Hides the address in the log, except for its last digits. */
export function redactJid(jid: string | null | undefined): string {
  const { user = '', server = '' } = parseJid(jid) ?? {};
  return `…${user.slice(-3)}@${server}`;
}
