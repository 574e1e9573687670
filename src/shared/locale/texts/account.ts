import type { Texts } from '../texts.ts';

/** Texts for the account's usage, plans, rewards and profile. */
export const accountTexts = {
  'usage.title': { en: 'Usage', zh: '用量' },
  'userMenu.creditBalance': { en: 'Credit balance', zh: '积分余额' },
  'usageGuard.creditTitle': { en: 'Your credits are running low.', zh: '您的积分即将用完。' },
  'usageGuard.creditAction': { en: 'View usage', zh: '查看用量' },

  'tokenPlan.title': { en: 'Token plan', zh: 'Token 套餐' },
  'tokenPlan.bound': { en: 'Linked to the cloud account {name}', zh: '已关联云账号 {name}' },
  'tokenPlan.unbound': {
    en: 'Link a plan from the cloud console to use its credits here.',
    zh: '关联云控制台中的套餐后，即可在此使用其积分。',
  },
  'tokenPlan.inactive': { en: 'The subscription is not active.', zh: '订阅未生效。' },
  'tokenPlan.refresh': { en: 'Refresh', zh: '刷新' },
  'tokenPlan.unbind': { en: 'Unlink', zh: '解除关联' },
  'tokenPlan.action.manage': { en: 'Manage', zh: '管理' },
  'tokenPlan.action.bind': { en: 'Link', zh: '关联' },
  'tokenPlan.action.purchase': { en: 'Buy a plan', zh: '购买套餐' },
  'tokenPlan.action.account': { en: 'Link cloud account', zh: '关联云账号' },
  'tokenPlan.action.retry': { en: 'Try again', zh: '重试' },
  'tokenPlan.conversion': {
    en: '{rate} credit of the plan equals 1 credit in {product}.',
    zh: '套餐的 {rate} 积分等于{product}的 1 积分。',
  },
  'tokenPlan.accountRequired': { en: 'Link your cloud account first.', zh: '请先关联云账号。' },
  'tokenPlan.noPlan': {
    en: 'Your cloud account has no token plan.',
    zh: '您的云账号没有 Token 套餐。',
  },
  'tokenPlan.queryFailed': {
    en: 'The token plan could not be read. Try again.',
    zh: '无法读取 Token 套餐，请重试。',
  },
  'tokenPlan.conflict': {
    en: 'This plan is already linked to another account.',
    zh: '该套餐已关联其他账号。',
  },
  'tokenPlan.operationFailed': { en: 'That did not work. Try again.', zh: '操作未成功，请重试。' },

  'desktopOnboarding.rewards.limitedTime': { en: 'Limited time', zh: '限时' },
  'desktopOnboarding.rewards.later': { en: 'Later', zh: '稍后' },
  'desktopOnboarding.rewards.membership.title': { en: 'A membership for you', zh: '送您一份会员' },
  'desktopOnboarding.rewards.membership.planTitle': { en: 'Membership', zh: '会员' },
  'desktopOnboarding.rewards.membership.description': {
    en: 'Claim it to add it to your account.',
    zh: '领取后将添加到您的账号。',
  },
  'desktopOnboarding.rewards.membership.benefits': {
    en: 'The credits of the plan\nThe features of the plan',
    zh: '套餐所含积分\n套餐所含功能',
  },
  'desktopOnboarding.rewards.membership.action': { en: 'Claim membership', zh: '领取会员' },
  'desktopOnboarding.rewards.credits.title': { en: 'Credits for you', zh: '送您一些积分' },
  'desktopOnboarding.rewards.credits.planTitle': { en: 'Extra credits', zh: '额外积分' },
  'desktopOnboarding.rewards.credits.description': {
    en: 'Claim them to add them to your account.',
    zh: '领取后将添加到您的账号。',
  },
  'desktopOnboarding.rewards.credits.benefits': {
    en: 'Use them for any task',
    zh: '可用于任何任务',
  },
  'desktopOnboarding.rewards.credits.action': { en: 'Claim credits', zh: '领取积分' },
} satisfies Texts;

/** Texts that only the screens show. */
export const accountScreenTexts = {
  'usage.intro': {
    en: 'Models measure text in tokens; one token is about three quarters of a word. Models that you added with your own key are not counted here.',
    zh: '模型以 token 计量文本，一个 token 约为一到两个汉字。使用您自己的密钥添加的模型不计入此处。',
  },
  'usage.period': { en: 'Current period', zh: '当前周期' },
  'usage.requests': { en: 'Requests to models', zh: '模型请求次数' },
  'usage.inputTokens': { en: 'Tokens sent', zh: '已发送 token' },
  'usage.outputTokens': { en: 'Tokens received', zh: '已接收 token' },
  'usage.quota.credits': { en: 'Credits', zh: '积分' },
  'usage.quota.tokens': { en: 'Token limit', zh: 'token 限额' },
  'usage.noLimit': { en: 'No limit', zh: '不限' },
  'usage.used': {
    en: '{used} of {total} used ({percentage}%)',
    zh: '已用 {used} / {total}（{percentage}%）',
  },
  'usage.remaining': { en: '{remaining} left', zh: '剩余 {remaining}' },
  'usage.usedUp': { en: 'Used up', zh: '已用完' },
  'usage.restricted': { en: 'Restricted', zh: '受限' },
  'usage.upgrade': { en: 'Upgrade', zh: '升级' },
  'usage.addOn': { en: 'Extra credits', zh: '加购积分' },
  'usage.wallet.daily': { en: 'Daily credits', zh: '每日积分' },
  'usage.wallet.monthly': { en: 'Monthly credits', zh: '每月积分' },
  'usage.wallet.other': { en: 'Other credits', zh: '其他积分' },
  'usage.resets': { en: 'Next period starts', zh: '下个周期开始' },
  'usage.planEnds': { en: 'Plan', zh: '套餐' },
  'usage.planEnded': { en: 'Ended', zh: '已到期' },
  'usage.daysLeft': {
    en: { one: 'Ends in {count} day', other: 'Ends in {count} days' },
    zh: '{count} 天后到期',
  },
  'usage.history': { en: 'By task', zh: '按任务' },
  'usage.untitled': { en: 'Other work', zh: '其他工作' },
  'usage.amount.credits': { en: '{amount} credits', zh: '{amount} 积分' },
  'usage.amount.tokens': { en: '{amount} tokens', zh: '{amount} token' },
  'usage.more': { en: 'Show more', zh: '显示更多' },
  'usage.empty': { en: 'Nothing used yet', zh: '暂无用量' },
  'usage.empty.text': {
    en: 'Each task appears here with what it has used.',
    zh: '每个任务及其用量都会显示在这里。',
  },
  'usage.unreachable': {
    en: 'Your usage cannot be read right now. Check your network, then try again.',
    zh: '暂时无法读取用量。请检查网络后重试。',
  },
  'usage.nuvik.enterprise.redirectDescription': {
    en: 'Your organisation shows usage on its own website.',
    zh: '您的组织在其网站上提供用量信息。',
  },
  'usage.nuvik.enterprise.redirectAction': { en: 'Open in browser', zh: '在浏览器中打开' },
  'profile.email': { en: 'E-mail', zh: '邮箱' },
  'profile.plan': { en: 'Plan', zh: '套餐' },
  'profile.dataSharing': { en: 'Share my data to improve the product', zh: '共享数据以改进产品' },
  'profile.cloudAccount': { en: 'Cloud account', zh: '云账号' },
  'profile.cloudAccount.authenticated': { en: 'Linked', zh: '已关联' },
  'profile.cloudAccount.requiresAccess': { en: 'Needs your permission', zh: '需要授权' },
  'profile.cloudAccount.pending': { en: 'Being linked', zh: '正在关联' },
  'profile.cloudAccount.invalid': { en: 'Link it again', zh: '请重新关联' },
  'profile.avatar': { en: 'Picture', zh: '头像' },
  'profile.avatar.initial': { en: 'Initial', zh: '首字母' },
  'profile.color': { en: 'Picture colour', zh: '头像颜色' },
  'profile.color.default': { en: 'Default', zh: '默认' },
  'profile.color.red': { en: 'Red', zh: '红色' },
  'profile.color.orange': { en: 'Orange', zh: '橙色' },
  'profile.color.green': { en: 'Green', zh: '绿色' },
  'profile.color.blue': { en: 'Blue', zh: '蓝色' },
  'profile.color.purple': { en: 'Purple', zh: '紫色' },
  'profile.accountCancellation.errors.resultUnconfirmed': {
    en: 'It is not clear whether your account was closed. Sign in again to check.',
    zh: '无法确认账号是否已注销，请重新登录查看。',
  },
  'profile.accountCancellation.errors.activeSubscription': {
    en: 'Cancel your subscription before you close the account.',
    zh: '请先取消订阅，再注销账号。',
  },
  'profile.accountCancellation.errors.organizationOwner': {
    en: 'Hand your organisation over before you close the account.',
    zh: '请先转让您的组织，再注销账号。',
  },
  'profile.accountCancellation.errors.rateLimited': {
    en: 'There were too many attempts. Try again later.',
    zh: '尝试次数过多，请稍后重试。',
  },
  'profile.accountCancellation.errors.unavailable': {
    en: 'Accounts cannot be closed right now. Try again later.',
    zh: '暂时无法注销账号，请稍后重试。',
  },
  'profile.accountCancellation.errors.requestFailed': {
    en: 'The request did not arrive. Check your network, then try again.',
    zh: '请求未送达。请检查网络后重试。',
  },
} satisfies Texts;
