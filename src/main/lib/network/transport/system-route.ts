import { withDeadline } from '#shared/async/deadline.ts';

/** Answers as browsers do: "PROXY host:port; DIRECT". */
export type SystemProxyResolver = (url: string) => Promise<string>;

const timeoutMs = 1500;

/** Which way the system wants a request to go. A system that does not say so in time wants the proxy. */
export async function resolveSystemProxyRoute(
  url: string,
  resolver: SystemProxyResolver,
): Promise<'direct' | 'proxy'> {
  try {
    const answer = await withDeadline(timeoutMs, () => resolver(url));
    return answer.split(';')[0]?.trim().toUpperCase() === 'DIRECT' ? 'direct' : 'proxy';
  } catch {
    return 'proxy';
  }
}
