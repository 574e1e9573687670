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
