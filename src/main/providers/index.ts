export { ModelsDevCatalog } from './catalog.ts';
export { provideDevelopmentService } from './development.ts';
export { visionFromModelConfig } from './model-config.ts';
export { registerProviderIpc } from './requests.ts';
export {
  createProviderCatalogRuntime,
  type EffectiveModel,
  type ProviderCatalogRuntime,
} from './runtime.ts';
export { createVendorOAuth, type VendorOAuth } from './vendor-accounts.ts';
