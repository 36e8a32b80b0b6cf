/** A day at work, for whoever wants to see the window with something in it. */
export { INSTALL_PROGRESS, PLUGIN_ANSWERS, PLUGINS } from './plugins.ts';
export { SAMPLE_VIEWS, sampleState } from './samples.ts';
