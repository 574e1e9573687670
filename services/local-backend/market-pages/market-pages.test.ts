import { expect, it } from 'vitest';
import type { Call } from '../core/call.ts';
import { MarketPages } from './market-pages.ts';

it('offers connectors that need no key, on its own host only', async () => {
  const pages = new MarketPages({
    others: { owns: () => false, serve: () => ({ status: 418 }) },
  });
  const open = async (address: string) => pages.serve({ url: new URL(address) } as Call);
  expect(pages.owns(new URL('http://other.localhost/connectors'))).toBe(false);
  expect(await open('http://other.localhost/connectors')).toMatchObject({ status: 418 });
  const page = await open('http://markets.localhost/connectors?lang=zh&theme=dark');
  expect(page?.body).toContain('<html lang="zh" data-theme="dark">');
  const [, data = ''] = /id="offers">(.+)<\/script>/.exec(String(page?.body)) ?? [];
  const keys = (JSON.parse(data) as { key: string }[]).map(({ key }) => key);
  expect(keys).toContain('notion');
  expect(keys).not.toContain('brave-search');
});
