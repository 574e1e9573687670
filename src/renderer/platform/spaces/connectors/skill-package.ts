import { linkedAbort } from '#shared/async/abort.ts';

/** Where the space service wants a skill's package to be sent. */
export interface SkillUploadTicket {
  endpoint: string;
  /** Sent before the file, in this order. */
  fields: Readonly<Record<string, string>>;
  file: File;
}

const timeoutMs = 300_000;

/** Sends a skill's package to the storage that the space service has named. */
export async function uploadSpaceSkillPackage(
  { endpoint, fields, file }: SkillUploadTicket,
  signal: AbortSignal,
  send: typeof fetch = fetch,
): Promise<void> {
  signal.throwIfAborted();
  const { protocol, username, password } = new URL(endpoint);
  if (protocol !== 'https:' || username || password) throw new Error('Invalid upload endpoint');
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.append(name, value);
  form.append('file', file);
  const request = linkedAbort(signal);
  const timer = setTimeout(request.abort, timeoutMs);
  try {
    const { ok, status } = await send(endpoint, {
      method: 'POST',
      body: form,
      credentials: 'omit',
      // The permission is for this address only.
      redirect: 'error',
      signal: request.signal,
    });
    signal.throwIfAborted();
    if (!ok) throw new Error(`Skill upload failed (${status})`);
  } finally {
    clearTimeout(timer);
  }
}
