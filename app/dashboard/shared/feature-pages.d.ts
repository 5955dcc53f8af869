/** What the features bring along in their `shared/pages.ts`; the build gathers it (scripts/gathered.ts). */
declare module 'feature-pages' {
  const pages: readonly (readonly import('./feature-page').FeaturePage[])[]
  export default pages
}
