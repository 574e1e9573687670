import { DriveApiError } from './errors.ts';

/** Returns whether an address that the service has named may be used: https without a user name or password. */
export function isServiceUrl(address: string): boolean {
  const url = URL.parse(address);
  return url?.protocol === 'https:' && !url.username && !url.password;
}

/** Throws unless files may be loaded from the address or sent there. */
export function assertServiceUrl(address: string): void {
  if (!isServiceUrl(address)) throw new DriveApiError(400, 'invalid_service_url');
}
