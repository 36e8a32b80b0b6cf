/*
 * Draws the buttons that minimize, maximize and close the window, and passes each press on through
 * the api. A press changes nothing here by itself: the middle button takes its look from the
 * maximized state that useTold hands over.
 */
import './window-controls.css';
import { useTold } from '#renderer/commands';
import { api, useTranslator, windowBridge } from '#renderer/foundation';
import { CloseIcon, CopyIcon, MaximizeIcon, MinimizeIcon, TooltipButton } from '#renderer/kit';

/**
 * Stands outside the component, so that useTold gets the same function at each render.
 */
const askMaximized = () => api.windowControl('getState');

/**
 * Returns the click handler, so nothing is sent while rendering. A request that fails is dropped
 * silently.
 */
const control = (action: 'minimize' | 'toggleMaximize' | 'close') => () =>
  void api.windowControl(action).catch(() => {});

/** The window has no frame of its own, save on macOS, where the system draws its buttons. */
export function WindowControls() {
  return windowBridge()?.platform === 'darwin' ? null : <WindowButtons />;
}

function WindowButtons() {
  const { t } = useTranslator();
  // Until there is an answer, the window counts as not maximized.
  const isMaximized = useTold(askMaximized, api.onWindowMaximized)?.maximized ?? false;
  return (
    <div className="window-controls no-drag">
      <TooltipButton
        className="icon-btn"
        tooltip={t('window.minimize')}
        onClick={control('minimize')}
      >
        <MinimizeIcon />
      </TooltipButton>
      <TooltipButton
        className={isMaximized ? 'icon-btn window-controls-restore' : 'icon-btn'}
        tooltip={t(isMaximized ? 'window.restore' : 'window.maximize')}
        onClick={control('toggleMaximize')}
      >
        {isMaximized ? <CopyIcon size={14} /> : <MaximizeIcon size={13} />}
      </TooltipButton>
      <TooltipButton className="icon-btn" tooltip={t('window.close')} onClick={control('close')}>
        <CloseIcon />
      </TooltipButton>
    </div>
  );
}
