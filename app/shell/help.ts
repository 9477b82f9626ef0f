/** The help dialog: manual, release notes, version, and a guide to accounts. */
import { on } from '../core/kit/events.ts';
import { html, type Markup } from '../core/kit/markup.ts';
import { define, qv } from '../core/kit/registry.ts';
import { settings } from '../core/kit/settings.ts';
import { whenReady } from '../core/work/page.ts';
import { addresses } from './addresses.ts';

export const QV_VERSION = 'V3.30';
export const QV_VERSION_DATE = '2026-11-17';

/** Anchor, number and title of every chapter. The anchors are ids in the manual. */
export const QV_MANUAL_CH: readonly (readonly [anchor: string, number: string, title: string])[] = [
  ['1-产品概述', '1', '产品概述'],
  ['2-快速上手', '2', '快速上手'],
  ['3-路网监控', '3', '路网监控'],
  ['4-干线绿波配置', '4', '干线绿波配置'],
  ['5-绿波方案优化', '5', '绿波方案优化'],
  ['6-单点路口配时', '6', '单点路口配时'],
  ['7-交通评价', '7', '交通评价'],
  ['8-用户管理与权限', '8', '用户管理与权限'],
  ['9-数据同步与台账', '9', '数据同步与台账'],
  ['10-算法与口径说明', '10', '算法与口径说明'],
  ['11-常见问题', '11', '常见问题'],
  ['附录-A-术语表', 'A', '术语表'],
  ['附录-B-版本记录', 'B', '版本记录'],
  ['附录-D-配时计划与方案协调', 'D', '配时计划与方案协调'],
  ['附录-E-搭接配时算法口径', 'E', '搭接配时算法口径（V3.28）'],
  ['附录-F-去优化时段双向同步', 'F', '去优化时段双向同步'],
];

/** What this version brought its users. */
const RELEASE_NOTES: readonly (readonly [title: string, text: string])[] = [
  ['[V3.30] 干线绿波', '在地图上双击添加路口，一键求出公共周期、相位差与上下行绿波带，时距图同步更新。'],
  ['[V3.30] 搭接相位试算', '逐路口比较搭接组合，可采用系统推荐、最优组合或手动选择。'],
  ['[V3.30] 周期寻优', '在给定范围内搜索最合适的公共周期，并按原绿信比统一各路口相位时间。'],
  ['[V3.30] 单点配时', '在路口底图上直接编辑车道与流量，即时得到周期、相位与绿灯时间，并说明依据。'],
  ['[V3.30] 配置向导', '从选择干线到试算保存分五步完成，面板可拖动，不遮挡地图。'],
  ['[V3.30] 城市视图', '选择城市后，清单、组织树与地图一起切换；「全国」显示全部档案。'],
  ['[V3.30] 区县视图', '选定城市后可继续定位到区县中心，档案与方案的范围仍为所选城市。'],
  ['[V3.30] 城市归属校正', '按路口坐标核对干线与档案的所属城市，明显不符时自动更正并提示。'],
  ['[V3.30] 未保存提醒', '离开未保存的单点配时或干线配置之前先询问，避免误丢改动。'],
  ['[V3.30] 深色界面', '浅色系与深色系随时切换，底图与时距图一并适配。'],
];

/** The manual for reading and for download. Without a hosted edition, help opens the local one. */
const site = settings.hostedEdition;
const SHARED = `sharecode=${addresses.shareCode}`;
const hosted = (path: string, query = ''): string => `${site}${path}?${SHARED}${query}`;
const links = {
  QV_MANUAL_URL: site ? hosted('/manual/', '&v=329') : '/manual/index.html',
  QV_MANUAL_PAGE: site ? hosted('/manual/manual.html') : '/manual/manual.html',
  QV_MANUAL_DOCX: site ? hosted('/manual/manual_v3.29.docx') : '/manual/manual_v3.29.docx',
  QV_SITE_URL: site && hosted('/'),
};

const section = (title: string, body: Markup): Markup =>
  html`<section class="qv-help-sec"><h3>${title}</h3>${body}</section>`;

/** A link out of the page; none while its address is not set. A file is saved without opening a window for it. */
const link = (address: string, label: string, main = false, file = ''): Markup | false =>
  address !== '' &&
  html`<a class="btn${main && ' main'}" href="${address}"${file && html` download="${file}"`} target="_blank" rel="noopener noreferrer">${label}</a>`;

function manual(): Markup {
  const appendices = QV_MANUAL_CH.filter(([anchor]) => anchor.startsWith('附录')).length;
  const word = site ? '下载 Word 版（V3.29 · 2.4 MB）' : '下载 Word 版';
  return html`<p>共 ${QV_MANUAL_CH.length - appendices} 章、${appendices} 个附录，附界面截图和数据表，随平台 ${QV_VERSION} 提供。手册是静态页面，不校验账号，点开即读，也可下载 Word 版离线阅读。</p>
    <div class="help-chapters">${QV_MANUAL_CH.map(
      ([anchor, number, title]) =>
        html`<button type="button"${on('click', 'qvManualOpen', anchor)}><b>${number}</b><span>${title}</span><i>›</i></button>`,
    )}</div>
    <div class="help-links">${link(links.QV_MANUAL_URL, '在线阅读手册', true)}${link(links.QV_MANUAL_DOCX, word, false, 'Quilvane 用户手册.docx')}${link(links.QV_SITE_URL, '打开工具站点')}</div>`;
}

const accounts =
  (): Markup => html`<p>游客可查看路网状态与既有方案；配置、试算、保存与下发都会被拒绝并提示登录。需要账号请联系管理员。</p>
  <p>配置与保存需要管理员分配的账号及页面权限。</p>
  <p class="note">管理员联系码在登录页、登录窗口与游客提示栏中打开；首次部署需初始化管理员。可绑定邮箱。密码以 SHA-256 加随机盐的散列保存。</p>`;

const operations = {
  qvOpenHelp(): void {
    qv.qvModal(
      'qvHelpModal',
      '帮助 · 用户手册与版本信息',
      html`<section class="qv-help-sec"><h3>📖 用户手册 <span class="tag ok">无需登录 · 所有人可看</span></h3>${manual()}</section>
        ${section(
          `📌 本版更新（${QV_VERSION} · ${QV_VERSION_DATE}）`,
          html`<ul class="help-notes">${RELEASE_NOTES.map(([title, text]) => html`<li><b>${title}</b>：${text}</li>`)}</ul>`,
        )}
        ${section('ℹ 版本信息', html`<p><b>${QV_VERSION}</b>　更新日期：${QV_VERSION_DATE}　Quilvane</p>`)}
        ${section('🔑 账号与权限', accounts())}
        <div class="dialog-foot">
          <button type="button" class="btn"${on('click', 'qvHelpLogin')}>登录</button>
          <button type="button" class="btn main"${on('click', 'qvCloseModal', 'qvHelpModal')}>关闭</button>
        </div>`,
    );
  },

  qvHelpLogin(): void {
    qv.qvCloseModal('qvHelpModal');
    qv.qvOpenLogin();
  },

  qvManualOpen(anchor?: string): void {
    open(anchor ? `${links.QV_MANUAL_PAGE}#${anchor}` : links.QV_MANUAL_URL, '_blank', 'noopener,noreferrer');
  },
};
const table = { ...operations, ...links, QV_VERSION, QV_VERSION_DATE, QV_MANUAL_CH };
type HelpTable = typeof table;
declare module '../core/kit/registry.ts' {
  interface Registry extends HelpTable {}
}

export function install(): void {
  define(table);
  whenReady('help', () =>
    addEventListener('keydown', (e) => {
      if (e.key !== 'F1') return;
      e.preventDefault();
      qv.qvOpenHelp();
    }),
  );
}
