const mask = '••••••';

/** Matches the password in an address as it was typed. `URL` would percent-encode it and drop a default port. */
const passwordPattern = /(?<=^\s*\w+:\/\/[^:/]*:).+(?=@)/;

/** Returns the address with dots in place of its password. */
export function hidePassword(address: string): string {
  return address.replace(passwordPattern, mask);
}

/** Puts the stored password back, unless the user has typed over the dots. */
export function restorePassword(address: string, storedAddress: string): string {
  const [stored] = passwordPattern.exec(storedAddress) ?? [];
  return address.replace(passwordPattern, (typed) => (typed === mask && stored ? stored : typed));
}

/**
 * Escapes each "%" in a name or password that was typed in without escapes. Whatever connects to the proxy decodes them,
 * and fails on such a "%".
 */
export function escapeCredentials(address: string): string {
  return address.replace(/(?<=^\s*\w+:\/\/).+(?=@)/, (credentials) =>
    credentials
      .split(':')
      .map((part) => (isDecodable(part) ? part : part.replaceAll('%', '%25')))
      .join(':'),
  );
}

function isDecodable(text: string): boolean {
  try {
    decodeURIComponent(text);
    return true;
  } catch {
    return false;
  }
}
