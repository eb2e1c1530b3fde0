export default {
  'app.bootSettingsUnavailable':
    'Qor could not read its settings, so the app cannot start. Reload the window; if this keeps happening, restart Qor.',
  'app.modelCatalogUnavailable':
    'Qor could not load its model catalog, so the app cannot start. Reload the window; if this keeps happening, restart Qor.',
};
