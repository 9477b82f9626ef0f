/** The help dialog: manual, release notes, version, and a guide to accounts. */
import { on } from '../core/kit/events.ts';
import { html, type Markup } from '../core/kit/markup.ts';
import { define, qv } from '../core/kit/registry.ts';
import { settings } from '../core/kit/settings.ts';
import { whenReady } from '../core/work/page.ts';
import { addresses } from './addresses.ts';

export const QV_VERSION = 'V3.30';
export const QV_VERSION_DATE = '2026-11-17';
/** The manual has editions of its own, after which its files and links are named. */
export const QV_MANUAL_VERSION = 'V3.29';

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

/** What this version offers its users, in the order of the tabs. */
const RELEASE_NOTES: readonly (readonly [title: string, text: string])[] = [
  ['路网监控', '一张地图看全市绿波带，随放大依次出现模拟灯态、车辆和路口卡片；图层可在「图例」中隐藏。'],
  ['待优化提醒', '列出带宽不足的干线，以及服务水平为 E、F 级或还没有配时的路口，点「去优化」直接处理。'],
  ['拥堵预警', '选择城市后按实时路况给路口排名；拥堵的路口在地图上用红圈标出，十分钟后消失。'],
  ['绿波监控', '每条干线的当前方案以实时时距图运行；绿波在某个路口中断时，写明是哪个路口。'],
  ['绿波实时运行', '最多四条绿波带按同一时刻并排运行，可以暂停、逐秒回看和加速。'],
  ['方案记录', '查看保存过的全部干线方案，并可重新载入。'],
  ['AI 监控助手', '说明操作步骤、列出每条干线的评价；设置了语言模型后可以自由提问。'],
  [
    '五步建档向导',
    '依次完成定位、基础信息、车道流量、时段和确认；没有覆盖全天时先提醒并补齐。没填完的内容下次可以接着填。',
  ],
  ['分时段档案', '每个时段有自己的流量、相位和周期，配时计划标出此刻运行的一套，也可以手动启用。'],
  ['Excel 批量建档', '路口档案可以导出为表格，填好后整批导入；有问题的行列出原因。'],
  ['共享路口档案', '把自己的档案共享给其他用户；别人的档案只读，可以另存为自己的。'],
  ['单点配时', '在路口底图上直接编辑车道与流量，即时得到周期、相位与绿灯时间，并说明依据。'],
  ['分时段优化', '去优化时先选时段，保存后流量、周期与相位写回该时段。'],
  ['自定义路口', '二到八个进口，角度可以拖动，各进口依次单独放行。'],
  [
    '改动路口',
    '增减进口后，不再适合的干线相位和自定义相位随保存更换，交叉的车流不会同时放行。没有改动配时的保存不再改写干线。',
  ],
  ['单点搭接', '对向流量悬殊时，让重的一侧多走一段。'],
  ['在线模拟', '同时看多个路口此刻按哪套方案运行。'],
  ['干线绿波', '在地图上双击添加路口，一键求出公共周期、相位差与上下行绿波带，时距图同步更新。'],
  [
    '上行方向',
    '上行由首个路口驶向末个路口，改选相反的方向时路口次序随之倒转。以前选反了方向的干线保持原样，点「按地图走向判断上下行」即可更正。',
  ],
  [
    '相位名称',
    '「东向通行」等单向相位统一指东进口放行（旧手册写作车流去向）。用到这类相位的干线请重新最优计算、保存并下发，并核对已按旧配时表设置的信号机。',
  ],
  ['配置向导', '从选择干线到试算保存分五步完成，面板可拖动，不遮挡地图。'],
  ['搭接相位试算', '逐路口比较搭接组合，可采用系统推荐、最优组合或手动选择。'],
  ['周期寻优', '在给定范围内搜索最合适的公共周期，并按原绿信比统一各路口相位时间。'],
  ['头车测验', '上下行各发一辆头车，标出在哪里等红灯、等多久，结果可以导出。'],
  ['配时信息表', '导出的表格写明时钟基准、黄灯和全红、放行方向与运行时段，照着它就能设置各路口的信号机。'],
  [
    '干线运行时段',
    '干线方案按时段下发到路口档案；保存前列出因此结束的时段。为新时段试算时，已下发的方案照常运行，直到保存。',
  ],
  [
    '相交的干线',
    '交叉路口随哪条干线运行由下发的时段决定，其余时间随没有下发过时段的干线；保存时写明变动。与旧版可能不同，请核对交叉路口的当前方案。',
  ],
  ['AI 配置助手', '用一句话修改路口数、间距、速度、周期和协调方向，不需要联网。'],
  ['干线评价', '绿波带宽、行程速度、停车次数和延误都与无协调基准对比，并给每个路段评级。'],
  [
    '单点评价',
    '按延误或饱和度评定服务水平，细到每个进口的流向。直行不再计入左转相位的绿灯：有左转相位的路口，延误高于旧版，不少路口低一级，更接近实际。',
  ],
  ['历史方案', '每次优化或修改后自动留存一条记录，可以两两对比。'],
  ['优化前后对比', '两张时距图共用时间轴，行程、停车、等红灯和带宽逐项比较。'],
  ['Word 报告', '一键生成四章的效果评估报告，含配时表、时距图和指标图。'],
  ['视频分析', '从行车记录仪录像还原轨迹、停车和车速，并给出综合评分；录像不离开本机。'],
  ['用户管理', '账号、组织、页面权限和区域集中管理，操作日志可以筛选和导出。'],
  ['数据同步', '干线、方案和档案随账号同步；断网照常工作，两台电脑上的改动会合并。'],
  ['城市视图', '选择城市后，清单、组织树与地图一起切换；「全国」显示全部档案。'],
  ['区县视图', '选定城市后可继续定位到区县中心，档案与方案的范围仍为所选城市。'],
  ['城市归属校正', '按路口坐标核对干线与档案的所属城市，明显不符时自动更正并提示。'],
  ['未保存提醒', '离开未保存的单点配时或干线配置之前先询问，避免误丢改动。'],
  ['深色界面', '浅色系与深色系随时切换，底图与时距图一并适配。'],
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
  const word = site ? `下载 Word 版（${QV_MANUAL_VERSION} · 2.4 MB）` : '下载 Word 版';
  return html`<p>共 ${QV_MANUAL_CH.length - appendices} 章、${appendices} 个附录，附界面截图和数据表，版本为 ${QV_MANUAL_VERSION}（平台 ${QV_VERSION}）。手册是静态页面，不校验账号，点开即读，也可下载 Word 版离线阅读。</p>
    <div class="help-chapters">${QV_MANUAL_CH.map(
      ([anchor, number, title]) =>
        html`<button type="button"${on('click', 'qvManualOpen', anchor)}><b>${number}</b><span>${title}</span><i>›</i></button>`,
    )}</div>
    <div class="help-links">${link(links.QV_MANUAL_URL, '在线阅读手册', true)}${link(links.QV_MANUAL_DOCX, word, false, 'Quilvane 用户手册.docx')}${link(links.QV_SITE_URL, '打开工具站点')}</div>`;
}

const accounts =
  (): Markup => html`<p>游客可查看路网状态与既有方案；配置、试算、保存与下发都会被拒绝并提示登录。需要账号请联系管理员。</p>
  <p>配置与保存需要管理员分配的账号及页面权限。</p>
  <p class="note">${qv.hasContacts() && '管理员联系码在登录页、登录窗口与游客提示栏中打开；'}首次部署需初始化管理员。可绑定邮箱。密码以 SHA-256 加随机盐的散列保存。</p>`;

const operations = {
  qvOpenHelp(): void {
    qv.qvModal(
      'qvHelpModal',
      '帮助 · 用户手册与版本信息',
      html`<section class="qv-help-sec"><h3>📖 用户手册 <span class="tag ok">无需登录 · 所有人可看</span></h3>${manual()}</section>
        ${section(
          `📌 本版更新（${QV_VERSION} · ${QV_VERSION_DATE}）`,
          html`<ul class="help-notes">${RELEASE_NOTES.map(([title, text]) => html`<li><b>[${QV_VERSION}] ${title}</b>：${text}</li>`)}</ul>`,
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
