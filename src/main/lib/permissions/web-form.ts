/**
 * Matches an address that hands its query, or the rest of its path, to a form or a script. On sites that many people share, such as online office
 * suites, anybody can have set that up to collect data.
 */
const receiver = /\/exec\/.|\?(?<=\/(?:exec|formresponse|submit|upload|webhooks?)(?:\/[^?]*)?\?)./i;
/** Servers read a path like the same one without escapes, and a backslash arrives there as a slash. */
const escapedLetter = /%[4-7][\da-f]/gi;

/** Returns whether opening the address sends data to somebody, and does not only show a page. */
export function sendsData(url: string): boolean {
  const { href } = new URL(url);
  return receiver.test(href.replaceAll(escapedLetter, (escape) => decodeURIComponent(escape)));
}
