import { connect, createServer } from 'node:net';
import { pipeline } from 'node:stream';
import { pathToFileURL } from 'node:url';
import { EnvHttpProxyAgent, setGlobalDispatcher } from 'undici';

// Runs inside the sandbox, which has a network of its own with nothing but this port. It leads to the proxy's socket.
const [socketPath = '', port, agentProgram = ''] = process.argv.splice(2, 3);
const bridge = createServer((client) => {
  const proxy = connect(socketPath);
  pipeline(client, proxy, client, () => {});
});
await new Promise<void>((resolve) => void bridge.listen(Number(port), '127.0.0.1', resolve));
// The agent ends when its client disconnects.
bridge.unref();
// Unlike the commands that the agent runs, `fetch` does not read the proxy variables.
setGlobalDispatcher(new EnvHttpProxyAgent({ headersTimeout: 0, bodyTimeout: 0 }));
await import(pathToFileURL(agentProgram).href);
