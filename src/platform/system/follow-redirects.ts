export const maxRedirects = 5;

/**
 * Returns the first response that is no redirect. `request` gets one address after the other. It must not follow redirects
 * itself, and throws for an address that may not be reached. Throws after too many.
 */
export async function followRedirects(
  start: string,
  request: (address: string) => Promise<Response>,
): Promise<Response> {
  let address = start;
  for (let count = 0; count <= maxRedirects; count += 1) {
    const response = await request(address);
    const location = response.headers.get('location');
    if (response.status < 300 || response.status >= 400 || !location) return response;
    await response.body?.cancel();
    address = new URL(location, address).href;
  }
  throw new Error('The address redirects without end');
}
