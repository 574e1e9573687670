import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { startProxy, startSecureServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';

const hosts = ['qyapi.weixin.qq.com', 'work.weixin.qq.com'];

/** Starts a service for WeCom's own program, which reaches it through a proxy. The bot "ann-bot" can sign in. */
export async function startStandInWecom() {
  const service = { isScanned: false, isReachable: true };
  const catalog = { items: [{ name: 'calendar', description: 'Dates and meetings' }] };
  const answers: Record<string, () => unknown> = {
    '/ai/qc/generate': () => ({ data: { scode: 'abc', auth_url: 'https://work.weixin.qq.com/' } }),
    '/ai/qc/query_result': () => ({
      data: service.isScanned
        ? { status: 'success', bot_info: { botid: 'ann-bot', secret: 'hush' } }
        : { status: 'wait' },
    }),
    '/cgi-bin/aibot/cli/get_cli_config': () => ({ errcode: 0, token: 'token' }),
    '/cli/service/discovery': () => ({
      errcode: 0,
      results_json: JSON.stringify({ result: JSON.stringify(catalog) }),
    }),
  };
  const { port, authority } = await startSecureServer(hosts, ({ url = '' }, response) => {
    const answer = service.isReachable && answers[new URL(url, 'https://x').pathname]?.();
    response.writeHead(answer ? 200 : 503).end(JSON.stringify(answer || {}));
  });
  const certificate = path.join(temporaryDirectory(), 'authority.pem');
  writeFileSync(certificate, authority);
  const proxy = await startProxy(Object.fromEntries(hosts.map((host) => [host, port])));
  return { service, proxyUrl: proxy.url, certificate };
}
