/**
 * Matches an address that hands its query to a form or a script. On sites that many people share, such as online office
 * suites, anybody can have set that up to collect data.
 */
const receiver = /\/(?:exec|formresponse|submit|upload|webhooks?)(?:\/[^?]*)?\?./i;
/** Servers read a path like the same one without escapes. */
const escapedLetter = /%[4-7][\da-f]/gi;

/** Returns whether opening the address sends data to somebody, and does not only show a page. */
export function sendsData(url: string): boolean {
  return receiver.test(url.replaceAll(escapedLetter, (escape) => decodeURIComponent(escape)));
}
