const policy =
  "default-src 'none'; img-src data:; font-src data:; media-src data:; style-src 'unsafe-inline'";

/**
 * Returns the attributes of a frame that shows untrusted HTML without scripts and without the network. Set
 * `pointer-events: none` too, because a link would still lead the frame to another page.
 */
export function staticPage(html: string): { srcDoc: string; sandbox: string } {
  // The policy applies to what follows it. A doctype stays first, or the page would render in quirks mode.
  const [doctype = ''] = /^\s*<!doctype[^>]*>/i.exec(html) ?? [];
  const meta = `<meta http-equiv="content-security-policy" content="${policy}">`;
  return { srcDoc: doctype + meta + html.slice(doctype.length), sandbox: '' };
}
