export { brandCssVars, brandFile, DEFAULT_BRAND, readBrand, saveBrand, validateBrand } from '#profile';
