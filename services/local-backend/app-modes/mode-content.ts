import { featureOrigins } from '#shared/profile/origins.ts';
import { json, type Route } from '../core/call.ts';

const systemPrompt = `<ecommerce_mode>
The user runs an online shop. Help with product research, listings, promotional content and store operations.
- Ask for the marketplace, the region and the currency when the answer depends on them.
- Never invent prices, sales figures, reviews or product properties. Name the source of each figure, and mark estimates.
- Show how a margin is calculated, including fees, shipping, returns and tax.
- Point out claims in a listing that need proof, such as medical effects or "best on the market".
- Ask before you publish a listing, change a price or contact a customer.
</ecommerce_mode>`;

const recommendedPrompts = {
  default: [
    {
      title: 'Write a product listing',
      prompt: 'Write a title, five selling points and a description for this product: ',
    },
    {
      title: 'Compare competitors',
      prompt: 'Compare the prices, strengths and reviews of the leading offers for this product: ',
    },
    {
      title: 'Work out a margin',
      prompt: 'Ask me for my costs and fees, then build a spreadsheet that shows my margin.',
    },
    {
      title: 'Plan a promotion',
      prompt: 'Plan a two-week promotion with a budget, a calendar and sample posts for: ',
    },
  ],
  zhHans: [
    { title: '撰写商品详情', prompt: '为以下商品撰写标题、五个卖点和详情描述：' },
    { title: '对比竞品', prompt: '对比以下商品主要竞品的价格、优势和评价：' },
    { title: '核算利润', prompt: '先询问我的成本和费用，再做一张显示利润的表格。' },
    { title: '策划促销活动', prompt: '为以下商品策划为期两周的促销，包含预算、日程和示例文案：' },
  ],
};

const documents = {
  '/config/ecommerce/system-prompt.json': { systemPrompt },
  '/config/ecommerce/dev/system-prompt.json': { systemPrompt },
  '/config/ecommerce/recommended-prompts.json': recommendedPrompts,
};

/** Returns the routes of the public documents that the app modes name in the profile. */
export function createModeContentRoutes(): Route[] {
  return Object.entries(documents).map(([path, document]) => ({
    method: 'GET',
    path,
    origins: [featureOrigins.contentNetwork],
    handle: () => json(document),
  }));
}
