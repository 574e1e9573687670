import { isLidJid, normalizeE164, parseJid, toE164 } from '../jids.ts';
import { keyFile, type WhatsAppAuthFiles } from './auth-files.ts';

const mappingType = 'lid-mapping';

/** Stores which phone number belongs to an id that hides it. Returns false if it could not be stored. */
export async function persistLidMapping(
  files: WhatsAppAuthFiles,
  directory: string | undefined,
  lidJid: string,
  phone: string,
): Promise<boolean> {
  const lid = parseJid(lidJid)?.user;
  const phoneDigits = (phone.includes('@') ? toE164(phone) : normalizeE164(phone))?.slice(1);
  if (!directory || !lid || !phoneDigits) return false;
  try {
    const write = (id: string, value: string): Promise<void> =>
      files.writeIdentityAuthFile(directory, keyFile(mappingType, id), JSON.stringify(value));
    await write(phoneDigits, lid);
    await write(`${lid}_reverse`, phoneDigits);
    return true;
  } catch {
    return false;
  }
}

/** Returns the other id of the same user: the LID of a phone number, or the phone number of a LID. */
export async function resolveLinkedSignalUser(
  files: WhatsAppAuthFiles,
  directory: string,
  jid: string,
): Promise<string | undefined> {
  const user = parseJid(jid)?.user;
  if (!user) return undefined;
  const id = isLidJid(jid) ? `${user}_reverse` : user;
  try {
    const text = await files.readIdentityAuthFile(directory, keyFile(mappingType, id));
    const linked: unknown = text === undefined ? undefined : JSON.parse(text);
    return typeof linked === 'string' && linked ? linked : undefined;
  } catch {
    return undefined;
  }
}
