import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'shops.title': { en: 'My shops', zh: '我的店铺' },
  'shops.text': {
    en: 'Register the shops that you run, and have them verified.',
    zh: '登记您经营的店铺并完成认证。',
  },
  'shops.add': { en: 'Add a shop', zh: '添加店铺' },
  'shops.empty': { en: 'No shops yet', zh: '暂无店铺' },
  'shops.notOffered': { en: 'There are no shops here', zh: '此处不提供店铺功能' },
  'shops.notOffered.text': {
    en: 'They belong to the e-commerce edition, which you choose in Settings, General.',
    zh: '该功能属于“电商经营”工作场景，可在“设置”“通用”中切换。',
  },
  'shops.edit': { en: 'Edit {name}', zh: '编辑{name}' },
  'shops.save': { en: 'Submit for review', zh: '提交审核' },
  'shops.platform': { en: 'Platform', zh: '平台' },
  'shops.platform.other': { en: 'Another platform', zh: '其他平台' },
  'shops.platformName': { en: 'Name of the platform', zh: '平台名称' },
  'shops.name': { en: 'Name of the shop', zh: '店铺名称' },
  'shops.evidence': { en: 'Evidence', zh: '证明材料' },
  'shops.evidence.hint': {
    en: 'A picture that shows that the shop is yours, for example a screenshot of its settings. At most 10 MB.',
    zh: '能证明店铺归您所有的图片，例如店铺后台截图，不超过 10 MB。',
  },
  'shops.evidence.pick': { en: 'Choose a picture', zh: '选择图片' },
  'shops.evidence.replace': { en: 'Choose another picture', zh: '更换图片' },
  'shops.evidence.uploaded': { en: 'Uploaded: {name}', zh: '已上传：{name}' },
  'shops.verify': { en: 'Verify in the browser', zh: '在浏览器中认证' },
  'shops.verify.hint': {
    en: 'The platform confirms that the shop is yours.',
    zh: '由平台确认店铺归您所有。',
  },
  'shops.waiting': { en: 'Confirm the shop in your browser', zh: '请在浏览器中确认店铺' },
  'shops.waiting.text': {
    en: 'This window continues as soon as you have confirmed it there.',
    zh: '确认后，此窗口将自动继续。',
  },
  'shops.waiting.again': { en: 'Open the page again', zh: '重新打开页面' },
  'shops.waiting.unreachable': {
    en: 'The service cannot be reached. This window keeps trying.',
    zh: '无法连接服务，正在重试。',
  },
  'shops.verified': { en: 'The shop is verified', zh: '店铺认证成功' },
  'shops.notVerified': { en: 'The shop was not verified.', zh: '店铺未通过认证。' },
  'shops.timeout': {
    en: 'The shop was not confirmed in time. Start again.',
    zh: '未在规定时间内确认店铺，请重新开始。',
  },
  'shops.status.passed': { en: 'Verified', zh: '已认证' },
  'shops.status.reviewing': { en: 'In review', zh: '审核中' },
  'shops.status.rejected': { en: 'Rejected', zh: '未通过' },
  'shops.status.unverified': { en: 'Not verified', zh: '未认证' },
  'shops.reward': {
    en: '{name} is verified. Your reward: {reward}',
    zh: '{name}已认证。奖励：{reward}',
  },
  'shops.reward.claim': { en: 'Get the reward', zh: '领取奖励' },
  'shops.reward.pending': { en: 'Your reward is on its way.', zh: '奖励正在发放。' },
  'shops.reward.received': { en: 'You have received your reward', zh: '奖励已到账' },
  'shops.stale': {
    en: 'The service cannot be reached, so the list may be out of date.',
    zh: '无法连接服务，列表可能不是最新。',
  },
  'shops.failure.busy': {
    en: 'The shop is being reviewed and cannot be changed now.',
    zh: '店铺正在审核，暂时无法修改。',
  },
  'shops.failure.limit': {
    en: 'You have registered as many shops as possible.',
    zh: '登记的店铺数量已达上限。',
  },
  'shops.failure.invalid': {
    en: 'This is not possible for this shop or with this account.',
    zh: '此店铺或当前账号不支持该操作。',
  },
  'shops.failure.unavailable': {
    en: 'The service cannot be reached. Try again later.',
    zh: '无法连接服务，请稍后重试。',
  },
  'shops.failure.read': {
    en: 'The list of your shops on this computer is damaged, so nothing was changed.',
    zh: '本机的店铺列表已损坏，未作任何更改。',
  },
  'shops.failure.upload': {
    en: 'The picture could not be uploaded. Try again.',
    zh: '图片上传失败，请重试。',
  },
  'shops.failure.size': {
    en: 'The picture is empty or larger than 10 MB. Choose another one.',
    zh: '图片为空或超过 10 MB，请重新选择。',
  },
  'shops.failure.type': {
    en: 'Choose a picture: PNG, JPEG, GIF, WebP or AVIF.',
    zh: '请选择 PNG、JPEG、GIF、WebP 或 AVIF 格式的图片。',
  },
} satisfies Texts;

/** Texts of the page on which the local back end has users confirm a shop. */
export const mainTexts = {
  'shopPage.title': { en: 'Your shop on {platform}', zh: '您在{platform}的店铺' },
  'shopPage.choose': {
    en: 'Choose the shop that you want to register.',
    zh: '请选择要登记的店铺。',
  },
  'shopPage.none': {
    en: 'You have no shop here. Ask the operator of the service to add it.',
    zh: '您在此没有店铺，请联系服务运营方添加。',
  },
  'shopPage.closed': { en: 'This page is no longer valid', zh: '此页面已失效' },
  'shopPage.closed.text': {
    en: 'To register another shop, go back to the application and start there.',
    zh: '如需登记其他店铺，请回到应用重新发起。',
  },
} satisfies Texts;
