/** The login gate: covers the page at every start and after every sign-out, until somebody signs in or looks as a guest. */
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, setText } from '../../core/kit/markup.ts';
import { attempt, define, qv, tolerate, wrap } from '../../core/kit/registry.ts';
import { settings } from '../../core/kit/settings.ts';
import { after, every } from '../../core/kit/time.ts';
import { page, whenReady } from '../../core/work/page.ts';
import { DEFAULT_CITY } from '../../geo/cities.ts';
import { visitCity } from '../../shell/city/visited-city.ts';
import { emptyPasswords } from '../../shell/dialogs.ts';
import { icon } from '../../shell/icons.ts';
import { downloadLink, hasContacts } from '../contact.ts';
import { regionNote } from '../region-lock.ts';
import { hearOf, loginFailure, refusalOf } from '../sign-in.ts';
import { platform } from '../store.ts';
import { showGateNotice } from './notice.ts';
import { follow, forget, recall, remember } from './remembered.ts';
import { scene, streetMap } from './scene.ts';

const CHECKING_MS = 180;
const SHAKE_MS = 380;
/** So often the service is asked while it has nobody who could sign in. */
const FIRST_ACCOUNT_MS = 2000;

const field = (id: string): HTMLInputElement => byId<HTMLInputElement>(id)!;

const form = (): Markup => html`<div class="gate-form">
  <p class="kicker">TRAFFIC SIGNAL TIMING</p>
  <h1 id="qvGateTitle"><img src="./icon.svg" width="38" height="38" alt="">Quilvane</h1>
  <p class="latin">QUILVANE</p>
  <p class="banner info" id="qvGateNotice" hidden></p>
  <label class="gate-field">${icon('person')}<input id="qvGateU" type="text" placeholder="用户名" aria-label="用户名" autocomplete="username" spellcheck="false"${on('input', 'qvGatePrewarm')}${on('enterkey', 'qvGateSubmit')}></label>
  <div class="gate-field">${icon('lock')}<input id="qvGateP" type="password" placeholder="密码" aria-label="密码" autocomplete="current-password"${on('input', 'qvGatePrewarm')}${on('enterkey', 'qvGateSubmit')}><button type="button" id="qvGateEye" title="显示/隐藏密码" aria-label="显示/隐藏密码" aria-pressed="false"${on('click', 'qvGateEye')}>${icon('eye')}</button></div>
  <div class="gate-row"><label class="check"><input type="checkbox" id="qvGateRem">记住密码</label><span id="qvGateErr" role="alert"></span></div>
  <button type="button" class="btn main" id="qvGateBtn"${on('click', 'qvGateSubmit')}>登 录</button>
  <button type="button" class="btn" id="qvGateGuestBtn"${on('click', 'qvGateGuest')}>游客浏览（只读查看 · 免登录）</button>
  ${hasContacts() && html`<button type="button" class="text-btn"${on('click', 'qvGateHelp')}>忘记密码 / 账号申请</button>`}
</div>
${settings.clientDownload && html`<p class="gate-client">💻 Windows 客户端 v${settings.version} · 建议安装后使用<br>${downloadLink()}</p>`}
<p id="qvGateSync" hidden></p>`;

function build(): HTMLElement {
  const gate = document.createElement('div');
  gate.id = 'qvGate';
  gate.className = 'qv-gate';
  gate.setAttribute('role', 'dialog');
  gate.setAttribute('aria-modal', 'true');
  gate.setAttribute('aria-labelledby', 'qvGateTitle');
  gate.innerHTML =
    html`${streetMap()}<p class="gate-chip">AI 引擎在线 · 实时配时</p><div class="gate-card"><div>${form()}</div>${scene()}</div>`.text;
  document.body.append(gate);
  return gate;
}

function fillIn(): void {
  const known = tolerate('qv.gate.rem', recall);
  field('qvGateU').value = known?.name ?? '';
  field('qvGateP').value = '';
  field('qvGateRem').checked = !!known;
  known?.password.then((password) => {
    // The user may be typing by now, or have passed the gate.
    if (isShown() && field('qvGateU').value === known.name) field('qvGateP').value ||= password;
  });
}

/** Opens the gate's markup at once; what needs the rest of the page follows when that stands. */
function showGate(): void {
  const gate = byId('qvGate') ?? build();
  gate.classList.remove('hide');
  tell('');
  fillIn();
  field(field('qvGateU').value ? 'qvGateP' : 'qvGateU').focus();
  whenReady('gate', () => {
    platform().session = null;
    page.__qvRegionLock = null;
    // A region's city was nobody's choice.
    if (page.__qvOwnCity !== null) visitCity(DEFAULT_CITY);
    qv.qvCityLabel();
    qv.qvBootCityView('gate');
    qv.qvApplyPageAccess();
  });
}

const isShown = (): boolean => byId('qvGate')?.classList.contains('hide') === false;

function hideGate(): void {
  if (!isShown()) return;
  byId('qvGate')?.classList.add('hide');
  // Its fields must not keep the keys, nor the password.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  field('qvGateP').value = '';
  field('qvGateP').type = 'password';
  qv.qvRequestMapResize();
  after(260, () => qv.qvRequestMapResize());
}

function tell(problem: string): void {
  setText('qvGateErr', problem);
  const gate = byId('qvGate');
  gate?.classList.remove('shake');
  if (!problem) return;
  // Read the layout, or the second shake doesn't start.
  void gate?.offsetWidth;
  gate?.classList.add('shake');
  after(SHAKE_MS, () => gate?.classList.remove('shake'));
}

function busy(on: boolean): void {
  const button = byId('qvGateBtn');
  button?.classList.toggle('busy', on);
  button?.setAttribute('aria-disabled', String(on));
}

function signIn(name: string, password: string): void {
  const signedIn = tolerate('qvLogin', () => qv.qvLogin(name, password)) ?? false;
  busy(false);
  if (!signedIn) {
    tell(refusalOf(name, password, true));
    // While the accounts are still on their way, nobody has judged the password; nor one that was typed since.
    if (loginFailure() !== 'cloud_loading' && field('qvGateP').value === password)
      field('qvGateP').value = '';
    field('qvGateP').focus();
    return;
  }
  if (field('qvGateRem').checked) void remember({ name, password });
  else tolerate('qv.gate.rem', forget);
  qv.showToast(`欢迎回来，${name || '用户'}${regionNote()}`);
}

/** Whose dialogs may lie below the gate: a session that was ended from elsewhere waits there as it was, for him alone. */
let last = '';
let isInterrupted = false;

const dialogs = (): NodeListOf<HTMLElement> => document.querySelectorAll('.qv-modal-mask');

/** Dialogs belong to whoever has opened them. */
function closeDialogs(): void {
  for (const { id } of dialogs()) qv.qvCloseModal(id);
  attempt('qvWizClose');
}

function enters(id: string): void {
  if (last && id !== last) {
    closeDialogs();
    // Nor does he read on in what the other has written and loaded.
    for (const name of ['qvDropReport', 'aiNewChat', 'clearChat', 'qvVaClear'] as const) attempt(name);
    const drafts = document.querySelectorAll<HTMLInputElement>('#monitorAiInput, #chatInput');
    for (const draft of drafts) draft.value = '';
    for (const dialog of document.querySelectorAll('.modal.open')) dialog.classList.remove('open');
  }
  last = id;
  isInterrupted = false;
}

let submitted = false;
let __qvGateWarm = false;

const operations = {
  qvGateShow(): void {
    showGate();
  },

  /** Signs out whoever the accounts no longer let in. He may be in the middle of something. */
  qvEndSession(reason: string): void {
    isInterrupted = true;
    qv.qvLogout();
    tell(reason);
  },

  qvGateSubmit(): void {
    if (submitted) return;
    submitted = true;
    whenReady('gate', () => {
      submitted = false;
      const name = field('qvGateU').value.trim();
      const password = field('qvGateP').value;
      if (!name || !password) {
        tell(name ? '请输入密码' : '请输入用户名');
        field(name ? 'qvGateP' : 'qvGateU').focus();
        return;
      }
      tell('');
      busy(true);
      submitted = true;
      after(CHECKING_MS, async () => {
        await hearOf(name, password);
        submitted = false;
        // Whoever has gone on as a guest meanwhile stays one.
        if (isShown()) signIn(name, password);
        else busy(false);
      });
    });
  },

  /** A guest looks at the default city; the one that the last user has chosen stays remembered. */
  qvGateGuest(): void {
    hideGate();
    enters('');
    whenReady('gate', () => {
      platform().session = null;
      page.__qvRegionLock = null;
      visitCity(DEFAULT_CITY);
      qv.qvApplyPageAccess();
      qv.qvBootCityView('guest');
      qv.qvGatePrewarm();
      qv.qvCloudTip('云端同步：登录后可用');
      qv.showToast('已进入游客只读模式 · 仅可浏览，配置与试算需登录');
    });
  },

  qvGateHelp(): void {
    whenReady('gate', () => {
      qv.qvModal('qvApplyModal', '账号申请 / 忘记密码', qv.qvApplyQRHtml());
      liftOverGate('qvApplyModal');
    });
  },

  qvGateEye(): void {
    const password = field('qvGateP');
    const shown = password.type === 'password';
    password.type = shown ? 'text' : 'password';
    byId('qvGateEye')?.setAttribute('aria-pressed', String(shown));
    password.focus();
  },

  /** Draws the first page while the user is typing; once. */
  qvGatePrewarm(): void {
    if (__qvGateWarm) return;
    __qvGateWarm = true;
    const work = () => {
      qv.updateAll();
      qv.qvCityLabel();
      qv.renderMonitorTab();
    };
    whenReady('gate', () => requestIdleCallback(work, { timeout: 1500 }));
  },
};
type GateOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends GateOperations {}
}

/** Dialogs of the sign-in stand above the gate while that is shown. */
export function liftOverGate(id: string): void {
  const mask = byId(id);
  if (mask) mask.dataset.qvTop = '1';
  qv.qvFitOpenOverlays();
}

/** Before anything else of the page: nobody sees it unasked. */
export const standAtGate = showGate;

export function install(): void {
  define(operations);
  // It follows every exchange with the service, also those that change no account.
  wrap('qvCloudRenderGate', 'gate', (next) => () => {
    next();
    showGateNotice();
  });
  // The first account is made in another window, or on the computer of the unit's service.
  whenReady('gate', () => {
    const ask = () => {
      if (!platform().users.length) void qv.qvCloudPull();
    };
    addEventListener('focus', ask);
    every(
      FIRST_ACCOUNT_MS,
      () => true,
      () => {
        if (isShown() && !document.hidden && qv.qvCloudState().online) ask();
      },
    );
  });
  wrap('qvLogout', 'gate', (next) => () => {
    tolerate('qvLogout', next);
    if (isInterrupted) dialogs().forEach(emptyPasswords);
    else closeDialogs();
    qv.qvGateShow();
  });
  wrap('qvLogin', 'gate', (next) => (name, password) => {
    const isIn = next(name, password);
    if (!isIn) return false;
    enters(platform().session?.userId ?? '');
    // Also for whoever has signed in by a dialog above it.
    hideGate();
    return true;
  });
  wrap('qvSetPwd', 'gate', (next) => (user, password) => {
    const changed = next(user, password);
    if (user.id === qv.qvCurrentUser()?.id)
      tolerate('qv.gate.rem', () => follow({ name: user.username, password }));
    return changed;
  });
}
