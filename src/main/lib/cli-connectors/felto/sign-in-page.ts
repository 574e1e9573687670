import { StringDecoder } from 'node:string_decoder';
import { stripVTControlCharacters } from 'node:util';

const maxLineLength = 32_768;
const callbackHosts = ['127.0.0.1', 'localhost', '[::1]'];

/** Returns the first address in the text that is a sign-in page whose answer comes back to this computer. */
export function parseFeltoAuthorizationUrl(
  text: string,
  loginOrigins: readonly string[],
): string | undefined {
  return text.match(/https:\/\/[^\s<>"']+/g)?.find((address) => {
    const url = URL.parse(address);
    const { searchParams } = url ?? {};
    return (
      url !== null &&
      loginOrigins.includes(url.origin) &&
      url.pathname === '/oauth2/auth' &&
      !url.username &&
      !url.password &&
      searchParams?.get('client_id') &&
      searchParams.get('state') &&
      isLocalCallback(searchParams.get('redirect_uri'))
    );
  });
}

function isLocalCallback(address: string | null): boolean {
  const url = URL.parse(address ?? '');
  return (
    url?.protocol === 'http:' &&
    callbackHosts.includes(url.hostname) &&
    url.port !== '' &&
    url.href === `http://${url.host}/oauth/callback`
  );
}

/** Finds the sign-in page in the output of a running tool. An address may come in several pieces. */
export function createFeltoAuthorizationUrlReader(
  loginOrigins: readonly string[],
): (chunk: Buffer, stream: 'stdout' | 'stderr') => string | undefined {
  const streams = {
    stdout: { decoder: new StringDecoder(), line: '' },
    stderr: { decoder: new StringDecoder(), line: '' },
  };
  return (chunk, name) => {
    const stream = streams[name];
    const lines = (stream.line + stream.decoder.write(chunk)).split(/\r?\n/);
    stream.line = lines.pop()!.slice(-maxLineLength);
    const text = stripVTControlCharacters(lines.join('\n'));
    return parseFeltoAuthorizationUrl(text, loginOrigins);
  };
}
