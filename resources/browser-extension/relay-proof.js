// How the extension and the application recognise each other on the local port, where any program can listen or
// connect. Both know the key that the application has written beside the extension. Neither sends it.

export async function readRelayKey() {
  const response = await fetch(chrome.runtime.getURL('deployment.json')).catch(() => undefined);
  return (await response?.json().catch(() => undefined))?.relayKey;
}

export function createNonce() {
  return toHex(crypto.getRandomValues(new Uint8Array(32)));
}

/** Returns the proof that the sender, "extension" or "relay", knows the key. */
export async function createProof(key, sender, { port, extensionNonce, relayNonce }) {
  const encode = (text) => new TextEncoder().encode(text);
  const algorithm = { name: 'HMAC', hash: 'SHA-256' };
  const signingKey = await crypto.subtle.importKey('raw', encode(key), algorithm, false, ['sign']);
  const subject = [sender, port, extensionNonce, relayNonce].join(':');
  return toHex(new Uint8Array(await crypto.subtle.sign('HMAC', signingKey, encode(subject))));
}

const toHex = (bytes) => Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
