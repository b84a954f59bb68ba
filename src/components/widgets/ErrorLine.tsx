/** Why something failed, where it was tried; nothing while all is well. */
export const ErrorLine = ({ text }: { text?: string | null }) =>
  text ? (
    <div role="alert" className="wrap-anywhere text-bad">
      {text}
    </div>
  ) : null
