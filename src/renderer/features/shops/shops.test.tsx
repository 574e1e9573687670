import { expect, test, vi } from 'vitest';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { CodedError } from '#shared/errors.ts';
import { defaultFeatureFlags } from '#shared/feature-flags.ts';
import { shopsFlag } from '#shared/shops/records.ts';
import ShopsView from './shops-view.tsx';
import type { ShopRequest, ShopsData } from './use-shops.ts';

const shop = {
  id: 'one',
  cloudId: 'cloud',
  platform: 'other',
  platformName: 'Market',
  name: 'Corner',
  createdAt: '',
  verification: 'rejected',
  failureReason: 'Unreadable',
  evidence: { id: 'old', previewUrl: '' },
};

const offer = { platforms: [{ id: 'kibuy', name: 'Kibuy' }], reward: 'A month of membership' };

async function openShops(
  initial: Partial<ShopsData>,
  answer: (request: ShopRequest, data: ShopsData) => Partial<ShopsData> = () => ({}),
  procedures: TestProcedures = {},
) {
  let data: ShopsData = {
    shops: [],
    offer,
    canEnterShops: true,
    authorization: null,
    reward: null,
    resumeShopId: null,
    notice: null,
    ...initial,
  };
  const update = vi.fn<(request: ShopRequest) => ShopsData>((request) => {
    data = { ...data, notice: null, ...answer(request, data) };
    return data;
  });
  const page = await renderScreen(<ShopsView />, {
    'settings.getFeatureFlags': () => ({ ...defaultFeatureFlags, [shopsFlag.name]: true }),
    'shops.get': () => data,
    'shops.update': update,
    'shops.getEvidencePreview': () => null,
    ...procedures,
  });
  return { ...page, update };
}

test('enters a shop with a picture, and says what is wrong with another file', async () => {
  const pick = vi
    .fn<() => object | null>()
    .mockImplementationOnce(() => {
      throw new CodedError('evidence_file_type');
    })
    .mockReturnValueOnce(null)
    .mockReturnValue({ id: 'new', name: 'shop.png', preview: null });
  const { user, findByRole, findByText, queryByText, findByLabelText, update } = await openShops(
    { shops: [shop] },
    ({ type }) => (type === 'saveShop' ? { shops: [{ ...shop, verification: 'reviewing' }] } : {}),
    { 'shops.pickEvidence': pick },
  );
  await findByText('Market · Unreadable');
  await user.click(await findByRole('button', { name: 'Edit Corner' }));
  const choose = await findByRole('button', { name: 'Choose another picture' });
  await user.click(choose);
  await findByText(/^Choose a picture: PNG/);
  await user.click(choose);
  await user.click(choose);
  await findByText('Uploaded: shop.png');
  await user.type(await findByLabelText('Name of the shop'), ' shop');
  await user.click(await findByRole('button', { name: 'Submit for review' }));
  await findByText('In review');
  // The dialog has shown the failure, so no toast repeats it.
  expect(queryByText(/^Something went wrong/)).toBeNull();
  const entered = { platformName: 'Market', name: 'Corner shop', evidenceId: 'new' };
  expect(update.mock.lastCall?.[0]).toEqual({ type: 'saveShop', shopId: 'one', ...entered });
});

test('waits for the platform, and then offers the reward', async () => {
  let isConfirmed = false;
  const verified = { ...shop, platform: 'kibuy', platformName: '', verification: 'passed' };
  const { user, findByRole, findByText, queryByRole } = await openShops({}, (request) => {
    if (request.type === 'authorize') {
      const { attemptId, platform } = request;
      return { authorization: { attemptId, platform, url: 'https://kibuy.test/' } };
    }
    if (request.type === 'checkAuthorization' && isConfirmed) {
      return { authorization: null, kibuyAttempt: { status: 'passed' }, shops: [verified] };
    }
    if (request.type !== 'claimReward') return {};
    const { shopId, entry } = request;
    const notice = { id: 'n', kind: 'received_now', shopId, entry, utmSource: '' } as const;
    return { notice, reward: { orderId: 'o', status: 'succeeded' } };
  });
  await findByText('No shops yet');
  await user.click(await findByRole('button', { name: 'Add a shop' }));
  await user.click(await findByRole('button', { name: 'Verify in the browser' }));
  await findByRole('dialog', { name: 'Confirm the shop in your browser' });
  isConfirmed = true;
  await findByText('The shop is verified', undefined, { timeout: 5000 });
  await findByText('Corner is verified. Your reward: A month of membership');
  await user.click(await findByRole('button', { name: 'Get the reward' }));
  await findByText('You have received your reward');
  await vi.waitFor(() => expect(queryByRole('button', { name: 'Get the reward' })).toBeNull());
});

test('cancels the attempt of a dialog that is closed before the page is ready', async () => {
  const update = vi.fn<(request: ShopRequest) => object | Promise<object>>(({ type }) =>
    type === 'authorize' ? new Promise(() => {}) : { shops: [], offer },
  );
  const { user, findByRole } = await openShops({}, undefined, { 'shops.update': update });
  await user.click(await findByRole('button', { name: 'Add a shop' }));
  await user.click(await findByRole('button', { name: 'Verify in the browser' }));
  await user.click(await findByRole('button', { name: 'Cancel' }));
  await vi.waitFor(() => expect(update.mock.lastCall?.[0].type).toBe('cancelAuthorization'));
});

test('offers no reward and no change that the service would refuse', async () => {
  const verified = { ...shop, id: 'two', verification: 'passed' };
  let isReachable = false;
  const { findByText, queryByRole, findByRole, queryClient } = await openShops(
    { shops: [shop, verified], reward: undefined },
    () => {
      if (isReachable) return { reward: { orderId: 'o', status: 'succeeded' } };
      throw new CodedError('unavailable');
    },
  );
  await findByText(/^The service cannot be reached/);
  expect(queryByRole('button', { name: 'Get the reward' })).toBeNull();
  await findByRole('button', { name: 'Edit Corner' });
  isReachable = true;
  await queryClient.refetchQueries({ queryKey: ['shops', 'news'] });
  await vi.waitFor(() => expect(queryByRole('button', { name: 'Edit Corner' })).toBeNull());
});
