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

/** What the form of a scheduled task offers in this mode. */
const promptTemplates = {
  schemaVersion: 1,
  items: [
    {
      id: 'shop-sales',
      order: 0,
      enabled: true,
      title: '店铺销售日报',
      prompt:
        '读取此文件夹中的订单表格。将昨天的销售额、订单数、退货数与前一天及七天平均值进行对比。列出销量变化最大的五件商品，并说明可能的原因。估算值请注明。',
      scheduleLabel: '每天 8:00',
      titleEn: 'Sales of yesterday',
      promptEn:
        'Read the order sheets in this folder. Compare yesterday’s sales, orders and returns with the day before and with the average of seven days. List the five products that changed most, with likely reasons. Mark estimates.',
      scheduleLabelEn: 'Every day at 8:00',
      frequency: 'daily',
      time: '08:00',
      needsFolder: true,
    },
    {
      id: 'stock-check',
      order: 1,
      enabled: true,
      title: '库存检查',
      prompt:
        '根据此文件夹中的库存和订单表格，计算每件商品的库存还能维持多少天。列出将在两周内售罄的商品，并建议补货数量。不要下单。',
      scheduleLabel: '每周一、周四 9:00',
      titleEn: 'Stock check',
      promptEn:
        'Work out from the stock and order sheets in this folder how many days each product will last. List those that run out within two weeks, and suggest how many to reorder. Order nothing.',
      scheduleLabelEn: 'Mondays and Thursdays at 9:00',
      frequency: 'weekly',
      time: '09:00',
      weekdays: '1, 4',
      needsFolder: true,
    },
    {
      id: 'competitor-prices',
      order: 2,
      enabled: true,
      title: '竞品价格',
      prompt:
        '此文件夹中的商品表格列出了我们的畅销商品。在网上查找最重要的三家竞争对手的当前价格，与上次结果对比，并附上链接。不要更改任何价格。',
      scheduleLabel: '每周三 10:00',
      titleEn: 'Prices of competitors',
      promptEn:
        'The product sheet in this folder lists our best sellers. Search the web for the current prices of the three most important competitors, compare them with the last result, and add links. Change no price.',
      scheduleLabelEn: 'Wednesdays at 10:00',
      frequency: 'weekly',
      time: '10:00',
      weekdays: '3',
      needsFolder: true,
    },
    {
      id: 'new-reviews',
      order: 3,
      enabled: true,
      title: '新评价',
      prompt:
        '阅读此文件夹中自上次运行以来新增的评价。列出需要回复的评价并各拟一份草稿，指出反复出现的问题。不要发布任何内容。',
      scheduleLabel: '工作日 15:00',
      titleEn: 'New reviews',
      promptEn:
        'Read the reviews in this folder that are new since the last run. List those that need an answer, with a draft for each, and name problems that come up repeatedly. Publish nothing.',
      scheduleLabelEn: 'Weekdays at 15:00',
      frequency: 'weekdays',
      time: '15:00',
      needsFolder: true,
    },
  ],
};

/** What the form with the details of a brand suggests. */
const brandOptions = {
  schemaVersion: 1,
  salesRegions: [
    { zh: '中国大陆', en: 'Mainland China' },
    { zh: '北美', en: 'North America' },
    { zh: '欧洲', en: 'Europe' },
    { zh: '东南亚', en: 'Southeast Asia' },
    { zh: '日韩', en: 'Japan and Korea' },
    { zh: '中东', en: 'Middle East' },
  ],
  publishPlatforms: [
    { zh: '自有网店', en: 'Own online shop' },
    { zh: '电商平台', en: 'Marketplaces' },
    { zh: '社交媒体', en: 'Social media' },
    { zh: '短视频平台', en: 'Short video platforms' },
    { zh: '电子邮件', en: 'E-mail' },
  ],
  imageTypes: [
    { zh: '白底图', en: 'Product on white' },
    { zh: '场景图', en: 'Product in use' },
    { zh: '细节图', en: 'Close-ups' },
    { zh: '海报', en: 'Posters' },
  ],
  videoTypes: [
    { zh: '产品展示', en: 'Product presentations' },
    { zh: '使用教程', en: 'Tutorials' },
    { zh: '开箱', en: 'Unboxing' },
    { zh: '直播切片', en: 'Clips of live shows' },
  ],
};

const brandCategories = {
  schemaVersion: 1,
  items: [
    { zh: '服饰鞋包', en: 'Clothes and shoes' },
    { zh: '美妆个护', en: 'Beauty and care' },
    { zh: '家居家装', en: 'Home and furniture' },
    { zh: '数码家电', en: 'Electronics' },
    { zh: '食品饮料', en: 'Food and drinks' },
    { zh: '母婴玩具', en: 'Children and toys' },
    { zh: '运动户外', en: 'Sports and outdoors' },
    { zh: '宠物用品', en: 'Pets' },
  ],
};

const documents = {
  '/config/ecommerce/brand-options.json': brandOptions,
  '/config/ecommerce/brand-categories.json': brandCategories,
  '/config/ecommerce/system-prompt.json': { systemPrompt },
  '/config/ecommerce/dev/system-prompt.json': { systemPrompt },
  '/config/ecommerce/recommended-prompts.json': recommendedPrompts,
  '/config/ecommerce/prompt-templates.json': promptTemplates,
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
