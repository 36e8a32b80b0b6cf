// Runs before the page is painted for the first time, long before the page's own script: what its
// frame looks like must not change under the user's eyes.
import { MAC_TRAFFIC_LIGHT_CLUSTER_WIDTH_DIP, MAC_TRAFFIC_LIGHT_POSITION } from '#shared/app';
import { windowBridge } from './foundation/bridge.ts';
import { loadSidebarWidth } from './store/sidebar/sizes.ts';
import { rememberedAppearance, showFonts, showTheme } from './theme/appearance.ts';

/** Where the buttons that macOS draws in the title bar end. */
const TRAFFIC_LIGHT_EDGE = MAC_TRAFFIC_LIGHT_POSITION.x + MAC_TRAFFIC_LIGHT_CLUSTER_WIDTH_DIP;

const { dataset, style } = document.documentElement;
const surface = new URLSearchParams(location.search).get('surface');
if (surface) dataset.surface = surface;
dataset.platform = windowBridge()?.platform ?? 'darwin';
if (dataset.platform === 'darwin') {
  style.setProperty('--ds-traffic-light-edge', `${TRAFFIC_LIGHT_EDGE}px`);
}
style.setProperty('--ds-sidebar-width', `${loadSidebarWidth()}px`);
const appearance = rememberedAppearance();
showFonts(appearance);
// The page itself follows the system from then on.
showTheme(appearance, appearance.pluginTheme ? [appearance.pluginTheme] : [], () => {})();
