/** Opens a page as a user's browser would: it follows redirects and keeps cookies. Returns the last page's text. */
export async function browse(address: string): Promise<string> {
  const cookies = new Map<string, string>();
  let url = new URL(address);
  for (;;) {
    const cookie = Array.from(cookies, ([name, value]) => `${name}=${value}`).join('; ');
    const response = await fetch(url, { headers: { cookie }, redirect: 'manual' });
    for (const line of response.headers.getSetCookie()) {
      const [, name = '', value = ''] = /^([^=]+)=([^;]*)/.exec(line) ?? [];
      if (value) cookies.set(name, value);
      else cookies.delete(name);
    }
    const location = response.headers.get('location');
    if (location === null) return response.text();
    url = new URL(location, url);
  }
}
