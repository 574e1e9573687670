// Prints the model gateway key of an engine's session. The only argument is the time-out in milliseconds.
import { get } from 'node:http';
import { pipeline } from 'node:stream/promises';

const { ENGINE_MAAS_TOKEN_URL: url = '', ENGINE_MAAS_TOKEN_AUTH: auth = '' } = process.env;
const signal = AbortSignal.timeout(Number(process.argv[2]) || 15_000);

const response = await new Promise((resolve, reject) => {
  get(url, { headers: { 'x-engine-token-auth': auth }, signal }, resolve).on('error', reject);
});
if (response.statusCode !== 200)
  throw new Error(`The token endpoint answered ${response.statusCode}`);
await pipeline(response, process.stdout);
