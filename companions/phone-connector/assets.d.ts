/**
 * Types an imported HTML file as one string, its default export.
 */
declare module '*.html' {
  const page: string;
  export default page;
}
